// A name is what people and agents say, and not the thing: two things may share one. So a name becomes an id once, when it is
// said, and the id is kept; where several fit, whoever said it is asked.
import type { Agent } from './records/agent.ts';
import { firstChars } from './text/cut-text.ts';
import { nameKey } from './text/name-text.ts';

const maxListed = 5;

/** An agent goes by all that `calledBy` gives. */
type NamesOf<Thing> = Thing extends Agent ? readonly string[] : string;

/** What was meant by a name. */
export type Meant<Thing> =
  { is: 'one'; thing: Thing } | { is: 'several'; things: [Thing, Thing, ...Thing[]] } | { is: 'none' };

/** An id names its thing, whatever others are called. */
export function meantBy<Thing extends { id: string }>(
  said: string,
  things: readonly Thing[],
  namesOf: (thing: Thing) => NamesOf<Thing>,
): Meant<Thing> {
  const wanted = said.trim();
  // Lists for agents say "Leo (1.1.2)".
  const byId = things.find(({ id }) => id === wanted) ?? things.find(({ id }) => wanted.endsWith(` (${id})`));
  if (byId) return { is: 'one', thing: byId };
  const called = (name: string) => {
    const key = keyOf(name);
    return key ? things.filter((thing) => [namesOf(thing)].flat().some((other) => keyOf(other) === key)) : [];
  };
  const exactly = called(wanted);
  const [first, second, ...others] = exactly.length > 0 ? exactly : called(wanted.replace(/^@/, ''));
  if (!first) return { is: 'none' };
  return second ? { is: 'several', things: [first, second, ...others] } : { is: 'one', thing: first };
}

/** What an agent reads that named several: it knows them by their ids. */
export function severalText(said: string, things: readonly { id: string; name: string }[]): string {
  const listed = things.slice(0, maxListed).map(({ id, name }) => `${name} (${id})`);
  return `"${firstChars(said.trim(), 80)}" fits ${listed.join(', ')}${things.length > maxListed ? ', …' : ''}: name one by id.`;
}

/** What people know of a thing beside its name, such as its account, date, folder or people. */
export type Trait<Thing> = (thing: Thing) => string | undefined;

/**
 * What to call each of these where they stand together: its name, and among namesakes the first of the traits by which all of
 * them differ, else all traits.
 */
export function toldApart<Thing>(
  things: readonly Thing[],
  nameOf: (thing: Thing) => string,
  traits: readonly Trait<Thing>[],
): string[] {
  const groups = new Map<string, Thing[]>();
  for (const thing of things) {
    const key = keyOf(nameOf(thing));
    groups.set(key, [...(groups.get(key) ?? []), thing]);
  }
  return things.map((thing) => {
    const alike = groups.get(keyOf(nameOf(thing))) ?? [];
    if (alike.length < 2) return nameOf(thing);
    const telling = traits.find((trait) => new Set(alike.map(trait)).size === alike.length);
    const said = (telling ? [telling] : traits).flatMap((trait) => trait(thing) || []);
    return [nameOf(thing), ...said].join(' · ');
  });
}

/** What to call one of these where namesakes of it may be among them; nothing when it is none of them. */
export function nameAmong<Thing extends { id: string }>(
  id: string,
  things: readonly Thing[],
  nameOf: (thing: Thing) => string,
  traits: readonly Trait<Thing>[],
): string | undefined {
  return toldApart(things, nameOf, traits)[things.findIndex((thing) => thing.id === id)];
}

function keyOf(name: string): string {
  return nameKey(name) || name.trim();
}
