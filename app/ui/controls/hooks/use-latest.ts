import { useRef } from 'preact/hooks';

/** The value of the newest render, for a listener that an earlier one installed. */
export function useLatest<Value>(value: Value): { readonly current: Value } {
  const latest = useRef(value);
  latest.current = value;
  return latest;
}
