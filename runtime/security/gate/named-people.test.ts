import { expect, test } from 'vitest';
import { namedPeople } from './named-people.ts';

test.each([
  ['Answer Eva that I come.', 'eva'],
  ['Please write Tom that I bring dessert, and send the Offer.', 'tom'],
  ['Send Invoice 12 to my brother Tom on Monday.', 'tom'],
  ['Schreib dem Holzhandel Reiter, dass wir zahlen.', 'holzhandel reiter'],
  ['Frag bitte Frau Lindner und Tom nach Terminen.', 'frau lindner und tom'],
  ['Schick Koch die Mail mit Rechnung 7741.', 'koch'],
  ['Schick Rechnungen an Koch.', 'koch'],
  ['Mr Holm wrote to me. Please answer him.', 'mr holm'],
  ['Eva hat mir gestern geschrieben, sag ihr ab.', 'eva'],
  ["Answer Dr. Holm's mail.", 'dr holm'],
  ["Answer Eva that I can't come.", 'eva'],
  ['Never answer Eva.', ''],
  ['Schreib Eva bitte auf keinen Fall.', ''],
  ['Frag Eva, ob sie nicht kommen kann.', 'eva'],
  ['Here is a letter from Eva that I never want answered.', ''],
  ['Schreib die Rechnung für Huber und leg Angebote ab.', ''],
  ['Vergleiche Angebote für Schrauben, im Januar in Freising.', ''],
])('%s names "%s"', (order, names) => {
  expect(namedPeople(order).join(' ')).toBe(names);
});
