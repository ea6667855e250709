// Whoever is asked about a step knows names and titles, and no ids.
import type { JsonObject } from '../../../common/json.ts';
import { isPlainObject } from '../../../common/json.ts';
import { secretHandlePattern, secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { type NamingNeeds, nameForReader } from '../../visibility/name-for-reader.ts';

/** Arguments that say whom or what a step is about. In all others, a text that looks like an id is a text. */
const naming =
  /^(?:\w*[iI]ds?|to|with|for|quest|after|again|room|members|add|remove|lead|person|share|who|askedIn|askedFor|group|cancel|calendar|serial|replaces)$/;
const longestId = 100;

interface InNames {
  /** A text that the step says of itself. */
  text(said: string): string;
  args: JsonObject;
  /** Any text, in which the handles of stored secrets become names. */
  secrets(text: string): string;
}

/**
 * `runId`: of the turn that reads it too; nothing for what the owner alone reads. `about`: what the step acts on where its
 * arguments leave that out.
 */
export function inNames(services: NamingNeeds, runId: string | undefined, args: JsonObject, about = ''): InNames {
  const names = new Map<string, string>();
  const nameOf = (said: string) => {
    const id = secretIdOf(said) ?? said;
    const name = names.get(id) ?? (id && id.length <= longestId ? nameForReader(services, runId, id) : undefined);
    if (name) names.set(id, name);
    return name ?? said;
  };
  const named = (value: unknown, isName: boolean): unknown => {
    if (typeof value === 'string') return isName ? nameOf(value) : value;
    if (Array.isArray(value)) return value.map((item) => named(item, isName));
    return isPlainObject(value) ? ofObject(value) : value;
  };
  const ofObject = (given: JsonObject): JsonObject =>
    Object.fromEntries(Object.entries(given).map(([name, value]) => [name, named(value, naming.test(name))]));
  const shown = ofObject(args);
  nameOf(about);
  return {
    args: shown,
    secrets: (text) =>
      text.replace(secretHandlePattern, (handle) => nameForReader(services, runId, secretIdOf(handle) ?? '') ?? handle),
    text: (said) => said.replace(/\w(?:[\w:.-]*\w)?/g, (word) => names.get(word) ?? word),
  };
}
