import { useEffect } from 'preact/hooks';
import { isPlainObject } from '../../../../common/json.ts';
import { typedMap } from '../../data/storage/typed-map.ts';

/** What was typed and is not saved yet, with the saved text it started from. */
interface TypedText {
  text: string;
  base: string;
}

const typedTexts = typedMap(
  'text',
  (value): value is TypedText =>
    isPlainObject(value) && typeof value.text === 'string' && typeof value.base === 'string',
);

/** A field over a text that others may change too: it follows the saved text until the person types. */
export function useTypedText(key: string, saved: string) {
  const typed = typedTexts.get(key);
  const value = typed?.text ?? saved;
  const dirty = value !== saved;
  const discard = () => typedTexts.delete(key);
  // By now the person may have typed on.
  useEffect(() => void (typedTexts.peek(key)?.text === saved && discard()), [key, dirty]);
  return {
    value,
    dirty,
    /** The saved text from which the person began. */
    base: typed?.base ?? saved,
    /** The saved text has changed since the person began. */
    overtaken: dirty && typed?.base !== saved,
    discard,
    type: (text: string) => typedTexts.set(key, { text, base: typed?.base ?? saved }),
    /** After a save of `sent`, which was stored as `stored`. What was typed meanwhile stays. */
    settle(sent: string, stored = sent): void {
      const text = typedTexts.peek(key)?.text ?? sent;
      if (text === sent) discard();
      // Of what others had written there, the typed text knows nothing.
      else typedTexts.set(key, { text, base: stored.trim() === sent.trim() ? stored : sent });
    },
  };
}

export const keepsBothText = 'This text was changed while you were typing. Saving keeps both changes.';
export const overtakenText = 'This text was changed while you were typing. Saving replaces that change.';
