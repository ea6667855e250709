import { Marked, type Token, Tokenizer, type TokenizerAndRendererExtension, type Tokens } from 'marked';
import { taskRefPattern } from '../ids.ts';
import { looksLikeFolder, parsePath, pathBaseName } from '../paths/pc-path.ts';
import { firstPathStart, scanPath } from '../paths/scan-path.ts';
import { escapeHtml } from '../text/escape.ts';

export const embeddedPicture = /^data:image\/(?:png|jpe?g|gif|webp);/i;

const maxLooks = 100_000_000;

const taskRefHere = new RegExp(`^(?:${taskRefPattern.source})`, 'u');
const nextTaskRef = nextStart((text) => text.search(taskRefPattern));

/** A task's number is no part of a longer word or number; the lexer has cut off what stands before it. */
const taskRef: TokenizerAndRendererExtension = {
  name: 'taskRef',
  level: 'inline',
  // The text that was searched last may end alike, behind a letter that makes it no number.
  start: (text) => (taskRefHere.test(text) ? 0 : nextTaskRef(text)),
  tokenizer(text, before) {
    const raw = this.lexer.state.inLink ? undefined : taskRefHere.exec(text)?.[0];
    const last = before.at(-1);
    return raw && !(last?.type === 'text' && /[\p{L}\p{N}_.]$/u.test(last.raw)) ? { type: 'taskRef', raw } : undefined;
  },
  renderer: ({ raw }) => taskRefSpan(raw),
};

/** Each sign is looked at with all that follows it. A stretch that would keep its reader waiting stands there as it was written. */
const tooManySigns: TokenizerAndRendererExtension = {
  name: 'tooManySigns',
  level: 'inline',
  tokenizer(text, before) {
    if (before.length > 0 || text.length ** 2 < maxLooks) return undefined;
    const signs = text.match(/[*_~`<[\\!@]| {2}\n/g)?.length ?? 0;
    return signs * text.length < maxLooks ? undefined : { type: 'text', raw: text, text };
  },
};

const pathInText: TokenizerAndRendererExtension = {
  name: 'path',
  level: 'inline',
  start: nextStart(firstPathStart),
  tokenizer(text) {
    const scanned = this.lexer.state.inLink ? undefined : scanPath(text);
    return scanned && { type: 'path', ...scanned };
  },
  renderer: ({ lead, path }) => escapeHtml(lead) + pathChipHtml(path),
};

/** Letters of scripts that may put no blank beside a sign, and their own signs: "**注意：**请看", "“서울”은". */
const eastern = /[\p{Lo}\p{Lm}\u3000-\u303f\uff01-\uff65]/u;
/** Of an address in running text, as far as no such sign ends it. */
const webAddress = /^(?:\w+:\/\/|www\.)[^\s<“-„«»…،؛؟\u3000-\u3004\u3008-\u303f\uff01-\uff65]+/i;

export const messageMarkdown = new Marked({
  gfm: true,
  breaks: false,
  extensions: [tooManySigns, pathInText, taskRef],
  // With its two HTML rules off, the parser takes tags for text and escapes them like any other.
  tokenizer: {
    html: () => undefined,
    tag: () => undefined,
    url(text) {
      const address = webAddress.exec(text)?.[0];
      return address ? Tokenizer.prototype.url.call(this, address) : false;
    },
    emStrong(text, masked, before = '') {
      const [, after] = /^\*+([^*])/u.exec(text) ?? [];
      const opens = after && before !== '*' && eastern.test(before + after);
      return opens ? Tokenizer.prototype.emStrong.call(this, text, masked, '') : false;
    },
  },
  hooks: { emStrongMask: letStarsClose },
  walkTokens(token) {
    if (token.type === 'def' || token.type === 'link') keepWindowsHref(token);
  },
  renderer: {
    link({ href, tokens }) {
      const label = withoutChips(this.parser.parseInline(tokens));
      const path = parsePath(href);
      return path ? pathChipHtml(path, label) : `<a href="${escapeHtml(href)}">${label}</a>`;
    },
    codespan({ text }) {
      if (taskRefHere.exec(text.trim())?.[0] === text.trim()) return `<code>${taskRefSpan(text.trim())}</code>`;
      const path = parsePath(text, true);
      return path ? pathChipHtml(path) : false;
    },
    // Nothing is loaded unasked: a picture from elsewhere becomes a link to it.
    image({ raw, href, text }) {
      if (embeddedPicture.test(href)) return false;
      const tokens: Token[] = [{ type: 'text', raw: text, text: text || 'Image' }];
      return this.link({ type: 'link', raw, href, text, tokens }).replace('<a href', '<a data-picture href');
    },
  },
});

/**
 * Stars between a sign and a letter open what follows by the rules of Markdown. In such a script they close as well, which
 * every second one does: their sign is taken for a letter.
 */
function letStarsClose(masked: string): string {
  const open: Record<string, boolean> = {};
  return masked.replace(/([^*\s])?(\*+)(?=(.?))/gsu, (whole, sign = '', stars: string, next: string) => {
    const closes = open[stars] && eastern.test(sign + next);
    open[stars] = !open[stars];
    return closes ? 'a'.repeat(sign.length) + stars : whole;
  });
}

/** Asked at each sign for the next place in all that follows, it looks for one only once the last is passed. */
function nextStart(find: (text: string) => number): (text: string) => number | undefined {
  let [searched, found] = ['', -1];
  return (text) => {
    const passed = searched.length - text.length;
    if (searched.slice(passed) !== text || (found >= 0 && found < passed)) [searched, found] = [text, find(text)];
    return found < 0 ? undefined : found - (searched.length - text.length);
  };
}

/** Markdown would take the backslashes of a Windows path for escapes. */
function keepWindowsHref(token: Tokens.Generic): void {
  const written = /\](?:\(|:)\s*<?((?:[a-z]:[\\/]|\\\\)[^>\n]*?)>?(?:\s+"[^"]*")?\s*\)?\s*$/i.exec(token.raw)?.[1];
  if (written) token.href = written;
}

/** One link is one target: what its label names does not become a second one. */
function withoutChips(html: string): string {
  return html.replace(/<\/?a\b[^>]*>/g, '').replace(/<span data-task="[^"]*">/g, '<span>');
}

function taskRefSpan(id: string): string {
  return `<span data-task="${id}">${id}</span>`;
}

function pathChipHtml(path: string, label = pathLabelHtml(path)): string {
  return `<a data-path="${escapeHtml(path)}"${looksLikeFolder(path) ? ' data-folder' : ''}>${label}</a>`;
}

function pathLabelHtml(path: string): string {
  const name = pathBaseName(path);
  const at = path.lastIndexOf(name);
  const dimmed = (text: string) => text && `<span data-dir>${escapeHtml(text)}</span>`;
  return dimmed(path.slice(0, at)) + escapeHtml(name) + dimmed(path.slice(at + name.length));
}
