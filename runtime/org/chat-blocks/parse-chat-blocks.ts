import { type WrittenLevel, writtenLevels } from '../../../common/chats/line-levels.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import { stripIdleTags } from './strip-idle-tags.ts';

/** What an agent's text sends to chats: `<chat to="…" files="…" push>…</chat>`. */
export interface ChatBlock {
  /** Chat ids and task ids. */
  to: string[];
  level: WrittenLevel;
  /** As they are written; `namedFiles` parts them. */
  files: string;
  /** What else its tag says, which means nothing. */
  unread: string[];
  body: string;
}

export interface ParsedText {
  blocks: ChatBlock[];
  /** The text outside the blocks. */
  rest: string;
  /** The last block is still being written. */
  open: boolean;
  idle: boolean;
}

export const closingTag = '</chat>';

// A tag quoted in inline code is text. The bound keeps a text full of unfinished tags cheap to read.
const openingTag = /(?<!`)<chat\b([^<>]{0,4000})>/g;

const levels = writtenLevels.filter((level) => level !== 'normal');
const attributes = /(?<![\w.-])([a-z][\w-]*)\s*=\s*(?:"[^"]*"|'[^']*'|\S+)/gi;

const idWord = /^(?:\d+(?:\.\d+)+|[a-z]+_\w+)$/;

/** The chats that one text names. Blanks part ids, but stand in names: "Kim Lee" is neither Kim nor Lee. */
export function chatsIn(written: string): string[] {
  const named = written.split(',').flatMap((one) => {
    const words = one.trim().split(/\s+/);
    return [...words.filter((word) => idWord.test(word)), words.filter((word) => !idWord.test(word)).join(' ')];
  });
  return [...new Set(named)].filter(Boolean);
}

function parseChatAttrs(attrs: string): Omit<ChatBlock, 'body'> {
  const words = attrs.replace(/\b[\w-]+\s*=\s*(?:"[^"]*"|'[^']*')/g, ' ');
  const named = [...attrs.matchAll(attributes)].flatMap(([, name = '']) =>
    ['to', 'files'].includes(name) ? [] : name,
  );
  const bare = attrs.replace(attributes, ' ').match(/(?<![\w.-])[a-z][\w-]*(?![\w.-])/gi) ?? [];
  const attribute = (name: string) => {
    const quoted = (quote: string) => new RegExp(`\\b${name}\\s*=\\s*${quote}([^${quote}]*)${quote}`).exec(attrs)?.[1];
    return quoted('"') ?? quoted("'") ?? '';
  };
  return {
    to: chatsIn(attribute('to')),
    level: levels.find((level) => new RegExp(`\\b${level}\\b`).test(words)) ?? 'normal',
    // Without straight quotes, the first word: a name that none has is refused, not passed over.
    files: attribute('files') || (/\bfiles\s*=\s*(\S+)/.exec(words)?.[1] ?? ''),
    unread: [...new Set([...named, ...bare.filter((word) => !writtenLevels.some((level) => level === word))])],
  };
}

/** In a `final` text, a block that is not closed runs to the next one or to the end. */
export function parseChatBlocks(text: string, { final = false } = {}): ParsedText {
  const tags = [...text.matchAll(openingTag)].filter(([, attrs = '']) => /\bto\s*=/.test(attrs));
  const blocks: ChatBlock[] = [];
  let outside = '';
  let position = 0;
  let open = false;
  let idle = false;
  for (const [place, { index, 0: tag, 1: attrs = '' }] of tags.entries()) {
    const start = index + tag.length;
    const span = text.slice(start, tags[place + 1]?.index);
    const close = span.indexOf(closingTag);
    if (close < 0 && !final) {
      open = place === tags.length - 1;
      continue;
    }
    const body = stripIdleTags(close < 0 ? span : span.slice(0, close));
    blocks.push({ ...parseChatAttrs(attrs), body: body.text.trim() });
    idle ||= body.idle;
    outside += text.slice(position, index);
    position = start + (close < 0 ? span.length : close + closingTag.length);
  }
  const rest = stripIdleTags(outside + text.slice(position));
  return { blocks, rest: rest.text.replace(/\n{3,}/g, '\n\n').trim(), open, idle: final && (idle || rest.idle) };
}

/** Two blocks with the same key are the same block. It is part of stored ids: one without files keeps the key it has. */
export function chatBlockKey({ level, to, files, body, unread: _, ...rest }: ChatBlock): string {
  rest satisfies NothingElse;
  const words = `${level}|${to.join(',')}|${body}`;
  return files ? JSON.stringify([words, files]) : words;
}
