import { asObjects, asText, type JsonObject } from '../../../../common/json.ts';

const maxCommandChars = 4000;
/** Commands that change nothing. */
const lookingCommand =
  /^(?:ls|cat|head|tail|less|grep|rg|find|fd|date|pwd|cd|echo|printf|stat|file|wc|sort|du|df|ps|env|which|whoami|sleep|true|test|curl|ping|git (?:status|log|diff|show|branch|blame))\b/;

/** One tool call that succeeded, as the journal tells of it. */
export interface DoneCall {
  name: string;
  /** One of the engine's own tools. */
  own?: boolean;
  category?: string;
  /** What it was about, as the gate was told. */
  resource?: string;
  args?: JsonObject;
  /** What changed, where the arguments do not say it. */
  diff?: string;
}

/** What is remembered of each thing that was done: of a file, its length now and when it last was news. */
export interface Remembered {
  chars: number;
  told: number;
}

/** By names that stay the same when a thing is done again. */
export interface DoneBefore {
  get(key: string): Remembered | undefined;
  set(key: string, done: Remembered): void;
}

/** "text": a file or a command has other words than ever before, and nothing else is new. */
export type News = 'new' | 'text';

interface Deed {
  key: string;
  isText?: boolean;
  /** How long the file is now; with `grows`, by how much it is longer. */
  chars?: number;
  grows?: boolean;
}

/** So much more text in a file is work, as a chapter is. Less may be the same text in other words. */
export const longTextChars = 1500;

/** By its name, one of an engine's own tools only looks something up. */
export const readingTool =
  /^(?:mcp__.+?__)?(?:read|view|grep|glob|ls|list|search|find|web_?search|web_?fetch|fetch|todo_?read|notebook_?read)$/i;
const ownNotes = /^(?:exec|wait|think|task|agent|switch_mode|todo_?write|update_plan|(?:enter|exit)_?plan_?mode)$/i;
const writingTool = /^(?:files\.write|write(?:_file)?|create_file|(?:multi|notebook)?_?edit(?:_file)?|apply_patch)$/i;
const commandTool = /^(?:shell(?:\.exec)?|bash|powershell)$/i;
/** What they make is a new file each time. */
const makingTool = /^media\.(?:image|speak|music|sound|video)$/;
const talkingCategories = ['read', 'think', 'agents'];

/**
 * Whether a call brought anything that was not there before, which is what all brakes ask of agents that go on by themselves:
 * a step done for the first time, a new file, one that grew by a long text, a command that succeeds at last. Notes and talk are
 * none. The same thing in other words is enough for agents that pass work to each other, such as a writer and a reviewer.
 */
export function newsOfCall(call: DoneCall, before: DoneBefore): News | undefined {
  // Each is remembered, also those behind the first that is new.
  const news = deedsOf(call).filter((deed) => isNews(deed, before));
  if (news.length === 0) return undefined;
  return news.every(({ isText }) => isText) ? 'text' : 'new';
}

function isNews({ key, chars = 0, grows }: Deed, before: DoneBefore): boolean {
  const known = before.get(key);
  const now = Math.max(0, (grows ? (known?.chars ?? 0) : 0) + chars);
  const isIt = !known || now >= known.told + longTextChars;
  // Also the same again: what goes on being done is not forgotten.
  before.set(key, { chars: now, told: isIt ? now : known.told });
  return isIt;
}

function deedsOf({ name, own, category = '', resource = '', args = {}, diff = '' }: DoneCall): Deed[] {
  if (name === 'tasks.update') return stepsDone(resource || asText(args.id), args);
  if (own ? readingTool.test(name) || ownNotes.test(name) : talkingCategories.includes(category)) return [];
  const inWords = (text: string): Deed => ({ key: `text ${text}`, isText: true });
  if (writingTool.test(name)) return [...filesWritten(resource, args), inWords(JSON.stringify(args) + diff)];
  if (commandTool.test(name)) {
    const command = commandDone(asText(args.command));
    return command ? [{ key: `run ${command}` }, inWords(asText(args.command))] : [];
  }
  const { content, ...others } = args;
  return [{ key: `${name} ${makingTool.test(name) ? JSON.stringify(others) : namesIn(others)}` }];
}

function stepsDone(taskId: string, { status, plan }: JsonObject): Deed[] {
  const points = asObjects(plan).filter(({ done }) => done === true);
  const ticked = points.map(({ id, text }) => ({ key: `point ${taskId} ${asText(id) || asText(text)}` }));
  return status === 'done' ? [...ticked, { key: `done ${taskId}` }] : ticked;
}

function filesWritten(resource: string, args: JsonObject): Deed[] {
  const listed = [args.paths, args.files].flatMap((paths) => (Array.isArray(paths) ? paths.map(asText) : []));
  const path = resource || asText(args.path) || asText(args.file_path) || asText(args.notebook_path);
  const edits = [args, ...asObjects(args.edits)];
  const grown = edits.reduce((sum, edit) => sum + asText(edit.new_string).length - asText(edit.old_string).length, 0);
  const contentChars = asText(args.content).length;
  const isWhole = contentChars > 0 && args.append !== true;
  return [path, ...listed].filter(Boolean).map((file) => ({
    key: `file ${file}`,
    chars: contentChars || grown,
    grows: !isWhole,
  }));
}

/** The arguments that name a thing, such as an address or an id. What has spaces in it says something. */
function namesIn(args: JsonObject): string {
  const isName = (value: unknown) => !/\s/.test(typeof value === 'string' ? value.trim() : JSON.stringify(value));
  return JSON.stringify(Object.entries(args).filter(([, value]) => isName(value)));
}

/** The same for a command that only writes or says something else. Nothing for one that looks: there are ever other ways to. */
function commandDone(given: string): string | undefined {
  const text = given.slice(0, maxCommandChars).trim();
  const command = /^\S*sh -l?c (['"])(.*)\1$/s.exec(text)?.[2] ?? text;
  const bare = command
    .replace(/\d?>(?:&\d|\s*\/dev\/null)/g, '')
    .replace(/<<-?\s*(['"]?)(\w+)\1([^\n]*)\n.*?\n\s*\2\b/gs, '<<$3')
    .replace(/"[^"]*"|'[^']*'/g, (quoted) => (/\s/.test(quoted) && !/\.\w{1,5}.$/.test(quoted) ? '""' : quoted));
  const looks = bare.split(/[|&;\n]+/).every((part) => !part.trim() || lookingCommand.test(part.trim()));
  return looks && !bare.includes('>') ? undefined : bare.replace(/\s+/g, ' ');
}
