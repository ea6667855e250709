import './heard-line.css';
import { secondMs } from '../../../../common/time/durations.ts';

/** Long enough for a screen reader to take the text, and gone before somebody who looks around finds it. */
const keptMs = 10 * secondMs;

const line = document.createElement('div');
line.className = 'heard-line';
line.role = 'status';
line.ariaAtomic = 'false';
document.body.append(line);

/** Has a screen reader say this, once it has finished what it is saying. */
export function sayToReader(text: string): void {
  const words = document.createElement('p');
  words.textContent = text;
  line.append(words);
  setTimeout(() => words.remove(), keptMs);
}
