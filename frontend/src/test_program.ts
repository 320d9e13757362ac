/** Stands in for the program in tests. Import it before what is tested. */
type Answer = { value: unknown } | { error: string } | Error;

/** By the name of the call. A call without an answer gets null; an `Error` is a program that can't answer. */
export const answers = new Map<string, Answer>();
export const calls: [name: string, args: unknown][] = [];

const invoke = async ([name, args]: [string, string]) => {
  calls.push([name, JSON.parse(args)]);
  const answer = answers.get(name) ?? { value: null };
  if (answer instanceof Error) throw answer;
  return JSON.stringify(answer);
};
export const program = {
  sorvek: { window: "main", platform: "windows", osType: "windows", arch: "x86_64", deliver: (_events: string) => {} },
  webkit: { messageHandlers: { invoke: { postMessage: invoke } } },
};
Object.assign(globalThis, { window: program });
