import { firstChars, oneLine } from '../text/cut-text.ts';
import { told } from './told-text.ts';

/** What is shown of a field that nobody may read. */
export const maskedField = told`•••• (password field)`;

/** How the person is asked about a field that only its words call secret; by this, it is known again after their yes. */
export function closedFieldName(name: string, site: string): string {
  return `"${firstChars(oneLine(name.replaceAll('"', ' ')), 60).trim() || 'a field'}" on ${site}`;
}
