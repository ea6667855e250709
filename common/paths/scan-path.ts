import { parsePath } from './pc-path.ts';

const lead = /[\s("'„“‚‘«»]/;
const pathStart =
  /[A-Za-z]:[\\/]|\\\\[^\\/\s]{1,255}\\|file:\/|\/(?:home|Users|tmp|var|etc|opt|mnt|srv|Volumes|usr|Applications|Library|private|root|media)\//;
const startsPath = new RegExp(`^(?:${pathStart.source})`);
const leadsToPath = new RegExp(`${lead.source}(?=${pathStart.source})`, 'g');
const stop = /[\s<>"|*?`]/;
const trailing = /[.,;:!?'")\]}»«“”‘’]$/;
/** A little more than the longest path. */
const maxRead = 1200;

interface FoundPath {
  /** The lead and the path as written. */
  raw: string;
  lead: string;
  written: string;
  path: string;
}

/** Where the lead character before a text's first path stands; -1 without one. */
export function firstPathStart(text: string): number {
  for (const { index } of text.matchAll(leadsToPath)) if (scanPath(text.slice(index))) return index;
  return -1;
}

/** The path at the beginning of running text. */
export function scanPath(text: string): FoundPath | undefined {
  const before = lead.test(text.charAt(0)) ? text.charAt(0) : '';
  const rest = text.slice(before.length, maxRead);
  const start = startsPath.exec(rest)?.[0];
  if (!start) return undefined;
  const end = pathEnd(rest, start);
  const isPattern = /^(?:.[<>?|]|[\\/]\*|.\*[\w.])/.test(rest.slice(end - 1));
  if (isPattern) return undefined;
  const written = withoutPunctuation(rest.slice(0, end));
  const path = written.length > start.length || /^.:.$/.test(written) ? parsePath(written) : undefined;
  return path ? { raw: before + written, lead: before, written, path } : undefined;
}

function pathEnd(text: string, start: string): number {
  const takesBlanks = /^(.:|\\)/.test(start);
  let end = start.length;
  while (end < text.length) {
    if (!stop.test(text.charAt(end))) end++;
    else if (takesBlanks && text[end] === ' ' && continuesPath(text.slice(end + 1, end + 81)))
      end = text.indexOf('\\', end);
    else break;
  }
  return end;
}

/** What follows a blank is the rest of a folder's name, and not the rest of the sentence. */
function continuesPath(after: string): boolean {
  const stretch = /^([^\\/:<>"|*?`\r\n\t]+)\\/.exec(after)?.[1];
  return stretch !== undefined && !/^\s|\s$|[,;.!)]\s/.test(stretch);
}

/** A closing bracket stays when it closes one within the path. */
function withoutPunctuation(path: string): string {
  let cut = path;
  const closesOwnBracket = () => cut.endsWith(')') && cut.split('(').length >= cut.split(')').length;
  while (trailing.test(cut) && !closesOwnBracket()) cut = cut.slice(0, -1);
  return cut;
}
