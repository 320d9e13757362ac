import { useEffect, useState } from "react";

/** What the program answers when it is asked once, as the component appears. Undefined until then; `instead` after a failure. */
export function useAnswer<T>(ask: () => Promise<T>, instead: (error: unknown) => T): T | undefined {
  const [answer, setAnswer] = useState<T>();
  useEffect(() => {
    void ask().catch(instead).then(setAnswer);
  }, []);
  return answer;
}
