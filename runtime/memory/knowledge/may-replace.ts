import type { Services } from '../../services.ts';
import { whoseNote } from '../colleagues/colleague-memory.ts';
import { wordsLacking } from '../words/dated-facts.ts';
import { saidBy } from '../words/said-by.ts';

interface Version {
  source?: string;
  text: string;
}

/**
 * Whether a new text may take the place of an older one. The owner and their agents replace anything; others only what they
 * said themselves, or a text of which nothing is lost.
 */
export function mayReplace(services: Services, old: Version, next: Version): boolean {
  const [before, now] = [saidBy(old.source), saidBy(next.source)];
  if (!now || !wordsLacking(next.text, old.text)) return true;
  const people = whoseNote(services, next.source);
  if (people.length > 0) return people.every((id) => whoseNote(services, old.source).includes(id));
  // Nobody knows one page, app or mail from another by what it is called.
  return now === before && services.people.list().some(({ name }) => now === `said by ${name}`);
}
