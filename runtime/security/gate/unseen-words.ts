// Nobody runs what others wrote with more rights than theirs before the owner has read it.
import { readdirSync } from 'node:fs';
import { dirname, extname, join, relative, sep } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { readTextCapped } from '../../../machine/files/read-text-capped.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { Services } from '../../services.ts';
import { colleaguesBehind, isForSame, namesOfColleagues } from '../../visibility/colleague-turn.ts';
import type { GateRequest } from './gate-request.ts';
import { isObeyedFile } from './obeyed-files.ts';
import { foldersOfOthers } from './others-files.ts';
import { noteOwners, othersWords } from './whose-files.ts';

type Needs = Pick<Services, 'clock' | 'paths' | 'kv' | 'runs'>;

/** What a step obeys, though it was written for others than those whom the step is for. */
export interface UnseenFile {
  path: string;
  /** What it holds, as the record knows it. */
  content: string;
  people: readonly string[];
  /** Nothing for what is no text. */
  text?: string;
}

/** In the question, the command itself stands behind them. */
export const maxShown = 24_000;

/** The step with the words of others that it would obey, which the question about it shows. */
export function withUnseenWords<Request extends GateRequest>(
  services: Pick<Services, 'clock' | 'paths' | 'kv' | 'runs' | 'people'>,
  request: Request,
): Request {
  const unseen = unseenBy(services, request);
  if (unseen.length === 0) return request;
  const workspace = resolveRealPath(services.paths.workspace);
  const shown = unseen.map(({ path, people, text }) => {
    const name = realPathWithin(workspace, path) ? relative(workspace, path) : path;
    const lead = `${name} holds what was written for ${namesOfColleagues(services, people)}`;
    if (text === undefined) return `${lead}. It is no text that could be shown.`;
    const start = firstChars(text, Math.floor(maxShown / unseen.length));
    return start === text
      ? `${lead}:\n${text}`
      : `${lead}. It is long, and asked about until it was opened in the app. It begins:\n${start}`;
  });
  return {
    ...request,
    unseen,
    about: presentTexts([request.about, ...shown]).join('\n\n'),
    eachTime: true,
    // Whoever allowed it on another PC has not read this.
    saidThere: undefined,
    fingerprint: [request.fingerprint, ...unseen.map(({ content }) => content)].join(' '),
  };
}

/** Whether the step would by now obey something else than the question showed. */
export function isRewritten(services: Needs, request: GateRequest): boolean {
  const keysOf = (files: readonly UnseenFile[] = []) =>
    files.map(({ path, content }) => `${path} ${content}`).join('\n');
  return keysOf(request.unseen) !== keysOf(unseenBy(services, request));
}

/** Once the owner has said yes to the step: what they could read whole is theirs from now on. */
export function noteOwnerRead(services: Needs, { unseen = [] }: GateRequest): void {
  for (const { path, content, text = '' } of unseen)
    if (text.length <= Math.floor(maxShown / unseen.length)) noteOwners(services, path, content);
}

function unseenBy(services: Needs, { runs = [], follows, runId }: GateRequest): UnseenFile[] {
  const wordsIn = runs.length > 0 || follows ? othersWords(services) : undefined;
  if (!wordsIn) return [];
  const own = runId ? colleaguesBehind(services, runId) : [];
  return [...obeyedFiles(services, runs, wordsIn.paths), ...(follows ? [follows.path] : [])].flatMap((path) => {
    const { people = [], content = '' } = wordsIn.of(path) ?? {};
    if (people.length === 0 || isForSame(people, own)) return [];
    const read = readTextCapped(path, mebibyte);
    return { path, people, content, text: typeof read === 'object' ? read.text : undefined };
  });
}

/** `known`: the paths at which others' words were written. */
function obeyedFiles(services: Pick<Services, 'paths'>, runs: readonly string[], known: readonly string[]): string[] {
  const theirs = foldersOfOthers(services);
  const isApart = (script: string, path: string) => realPathWithin(theirs, path) && !realPathWithin(theirs, script);
  const found = runs.flatMap((run) => {
    const real = resolveRealPath(run);
    const inside = filesIn(real);
    if (inside) {
      return foldersFrom(real).flatMap((folder) =>
        [...known, ...(filesIn(folder) ?? [])].filter((path) => isObeyedIn(folder, path)),
      );
    }
    // A script may load whatever is of its kind around it.
    const around = [...known, ...(filesIn(dirname(real)) ?? [])];
    const isLoaded = (path: string) =>
      extname(path) === extname(real) && realPathWithin(dirname(real), path) && !isApart(real, path);
    return [real, ...around.filter(isLoaded)];
  });
  return [...new Set(found)].sort();
}

/** Whoever starts a program in the folder has it obey this file. */
function isObeyedIn(folder: string, path: string): boolean {
  if (!realPathWithin(folder, path)) return false;
  const [first = '', ...more] = relative(folder, path).split(sep);
  return isObeyedFile(more.length > 0 ? `${first}/` : first);
}

/** The folder itself and those above it. */
function foldersFrom(folder: string): string[] {
  const above = dirname(folder);
  return above === folder ? [folder] : [folder, ...foldersFrom(above)];
}

/** Nothing where there is no folder. */
function filesIn(folder: string): string[] | undefined {
  const entries = attempt(() => readdirSync(folder, { withFileTypes: true }));
  return entries?.filter((entry) => entry.isFile()).map(({ name }) => join(folder, name));
}
