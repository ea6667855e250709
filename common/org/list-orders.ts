// The same lists on every PC and phone of the company, wherever a record was made and in which order they came.
import { compareStamps } from '../compare-stamps.ts';
import { humanId } from '../ids.ts';
import type { Agent } from '../records/agent.ts';
import type { Person } from '../records/person.ts';
import { compareText } from '../text/compare-text.ts';

/** As they were hired. */
export function agentOrder(a: Agent, b: Agent): number {
  return a.createdAt - b.createdAt || compareStamps(a.id, b.id);
}

/** The owner first, the others by name. */
export function personOrder(a: Person, b: Person): number {
  const isOwner = ({ id }: Person) => Number(id === humanId);
  return (
    isOwner(b) - isOwner(a) || compareText(a.name.toLowerCase(), b.name.toLowerCase()) || a.createdAt - b.createdAt
  );
}
