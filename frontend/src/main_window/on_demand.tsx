import { type ComponentType, lazy, useState } from "react";

/**
 * A component whose code is fetched when it is first drawn, or before that by `load`. Once it is there it is drawn at once:
 * React's own `lazy` shows nothing for a moment, even then.
 */
export function onDemand<Props extends object>(fetchCode: () => Promise<{ default: ComponentType<Props> }>) {
  let code: ComponentType<Props> | undefined;
  const load = async () => {
    const module = await fetchCode();
    code = module.default;
    return module;
  };
  const Later = lazy(load) as unknown as ComponentType<Props>;
  function OnDemand(props: Props) {
    const [Component] = useState(() => code ?? Later); // The same for as long as it stands.
    return <Component {...props} />;
  }
  return Object.assign(OnDemand, { load });
}
