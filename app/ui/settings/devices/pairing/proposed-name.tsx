import { useMemo, useState } from 'preact/hooks';
import { maxPersonName } from '../../../../../common/written-limits.ts';
import { TextInput } from '../../../controls/fields/text-field.tsx';

interface ProposedNameProps {
  initial?: string;
  /** Tells the device that is asked, and never fails. */
  send(name: string): Promise<unknown>;
}

/** Whoever accepts may do so while the person here still types: each change goes there at once. */
export function ProposedName({ initial = '', send }: ProposedNameProps) {
  const tell = useMemo(() => lastOf(send), []);
  const [name, setName] = useState(initial);
  return (
    <TextInput
      aria-label="Your name"
      placeholder="Your name"
      autocomplete="name"
      maxChars={maxPersonName}
      value={name}
      onChange={(typed) => {
        setName(typed);
        void tell(typed.trim());
      }}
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
