import type { JsonObject } from '../../../common/json.ts';
import { trimmed } from '../../../common/json.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import type { toolStepIcons } from './steps/step-of-call.ts';

type StepKind = keyof typeof toolStepIcons;

export interface StepPhrase {
  kind: StepKind;
  verb: string;
  /** The verb while it runs. */
  active: string;
  target: string;
  /** The target is a command, a path, an address or a tool's name. */
  mono: boolean;
}

/** Our tools and the engines' own, by name in lower case, which is all that an old call has. The first match holds. */
export const phrases: [RegExp, StepKind, verb: string, active: string][] = [
  [/^(shell(\.exec)?|bash)$/, 'command', 'Ran', 'Running'],
  [/^(files\.read|read(_file)?)$/, 'read', 'Read', 'Reading'],
  [/^(files\.)?write$/, 'edit', 'Wrote', 'Writing'],
  [/^((multi|notebook)?edit|edit_file|apply_patch)$/, 'edit', 'Edited', 'Editing'],
  [/^(files\.delete|delete_file)$/, 'edit', 'Deleted', 'Deleting'],
  [/^(files\.list|ls)$/, 'list', 'Listed', 'Listing'],
  [/^web[._]?fetch$/, 'web', 'Opened', 'Opening'],
  [/search$|\.find$|^(grep|glob)$/, 'search', 'Searched', 'Searching'],
  [/^chat\.send$/, 'chat', 'Sent', 'Sending'],
  [/^tasks\.add$/, 'task', 'Added', 'Adding'],
  [/^agents\.create$/, 'agent', 'Hired', 'Hiring'],
  [/^memory\.write$/, 'memory', 'Remembered', 'Remembering'],
  [/^(view_image|media\.(look|view))$/, 'image', 'Looked at', 'Looking at'],
  [/^(image_generation|media\.image)$/, 'image', 'Drew', 'Drawing'],
];

const familyKinds: [RegExp, StepKind][] = [
  [/^chat\./, 'chat'],
  [/^tasks\./, 'task'],
  [/^(agents|people)\./, 'agent'],
  [/^(memory|knowledge)\./, 'memory'],
  [/^browser\./, 'browser'],
  [/^computer\./, 'computer'],
  [/^mcp/, 'mcp'],
];

const wordArgs = ['query', 'title', 'name', 'text', 'body', 'prompt'];
const codeArgs = ['command', 'url', 'pattern', 'path', 'file_path', 'paths', 'files'];

/** A tool call in a person's words. `summary` is what the tool or its engine said of it. */
export function toolStepPhrase(name: string, args: JsonObject, summary = ''): StepPhrase {
  const matches = ([pattern]: [RegExp, ...unknown[]]) => pattern.test(name.toLowerCase());
  const firstOf = (keys: string[]) => keys.map((key) => argumentText(args[key])).find(Boolean) ?? '';
  const code = args.query ? '' : firstOf(codeArgs);
  const subject = brief(code || firstOf(wordArgs), 200);
  const phrase = phrases.find(matches);
  if (phrase) {
    const [, kind, verb, active] = phrase;
    // A list without a path is one of the working folder.
    return {
      kind,
      verb,
      active,
      target: subject || (kind === 'list' ? 'its folder' : summary || name),
      mono: Boolean(code),
    };
  }
  const kind = familyKinds.find(matches)?.[1] ?? 'tool';
  return {
    kind,
    verb: 'Used',
    active: 'Using',
    target: presentTexts([name, summary || subject]).join(' · '),
    mono: false,
  };
}

/** What a running tool does, in a word; nothing for one without a verb of its own. */
export function toolAtWork(name: string): string | undefined {
  const phrase = phrases.find(([pattern]) => pattern.test(name.toLowerCase()));
  return phrase && `${phrase[3]}…`;
}

function argumentText(value: unknown): string {
  return Array.isArray(value) ? presentTexts(value.map(trimmed)).join(', ') : trimmed(value);
}
