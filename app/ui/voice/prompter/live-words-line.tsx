import { lastChars } from '../../../../common/text/cut-text.ts';
import type { LiveWords } from './live-words.ts';
import './live-words-line.css';

/** More than any screen shows. */
const mostChars = 400;

/** The newest words of a recording that is being made, in one line, or why there are none. */
export function LiveWordsLine({ words: { text, note }, started }: { words: LiveWords; started: boolean }) {
  if (!text || note) {
    return (
      <span class="muted" title={note}>
        {note ?? (started ? 'Listening…' : '')}
      </span>
    );
  }
  return (
    <span class="live-words muted" title="Heard so far, a few seconds behind">
      <span>{lastChars(text, mostChars)}</span>
    </span>
  );
}
