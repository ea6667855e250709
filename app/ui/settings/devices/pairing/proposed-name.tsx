import { useMemo } from 'preact/hooks';

interface ProposedNameProps {
  initial?: string;
  /** Tells the device that is asked, and never fails. */
  send(name: string): Promise<unknown>;
}

/** Whoever accepts may do so while the person here still types: each change goes there at once. */
export function ProposedName({ initial, send }: ProposedNameProps) {
  const tell = useMemo(() => lastOf(send), []);
  return (
    <input
      class="input"
      aria-label="Your name"
      placeholder="Your name"
      autocomplete="name"
      maxLength={80}
      defaultValue={initial}
      onInput={(event) => void tell(event.currentTarget.value.trim())}
    />
  );
}

/** One call at a time, and of what comes meanwhile the last. */
function lastOf<Value>(send: (value: Value) => Promise<unknown>): (value: Value) => Promise<void> {
  const waiting: Value[] = [];
  let isSending = false;
  return async (value) => {
    waiting.splice(0, waiting.length, value);
    if (isSending) return;
    isSending = true;
    for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) await send(next);
    isSending = false;
  };
}
