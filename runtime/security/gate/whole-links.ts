// A link shows its label, and whoever presses it sends along all that its address says. What somebody outside talked an
// agent into writing shows the address itself.
import type { Token } from 'marked';
import { splitMessageParts } from '../../../common/blocks/message/split-message-parts.ts';
import { embeddedPicture, messageMarkdown } from '../../../common/markdown/message-markdown.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import type { Services } from '../../services.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';

/** Away from this PC, also to a shared folder. */
const leadsAway = /^(?:(?!file:\/\/\/)[a-z][a-z\d+.-]+:|[\\/]{2})/i;
/** A label may hold a link or picture itself. */
const maxRounds = 3;

/** The text as it may stand in a chat, a to-do or a note, when such a turn writes it. */
export function withWholeLinks({ runs }: Pick<Services, 'runs'>, runId: string | undefined, text: string): string {
  if (!runId || !/[\][`]/.test(text) || !colleaguesBehind({ runs }, runId).some(isOutsider)) return text;
  return wholeLinks(text);
}

export function wholeLinks(text: string): string {
  let shown = text;
  let hidden = hiddenLinks(shown);
  for (let round = 0; hidden.length > 0 && round < maxRounds; round++) {
    for (const { raw, label, address } of hidden) shown = shown.replaceAll(raw, () => `${label} (${address})`);
    hidden = hiddenLinks(shown);
  }
  // What a block or a mini-app opens, and a link that is broken up by what stands around it.
  const addresses = [...hidden.map(({ address }) => address), ...addressesOfBlocks(shown)];
  const end = `\n\nLinks: ${[...new Set(addresses)].join(' ')}`;
  return addresses.length === 0 || shown.endsWith(end) ? shown : shown + end;
}

function hiddenLinks(text: string) {
  const found: { raw: string; label: string; address: string }[] = [];
  // A chat takes the text apart at its fences first, which Markdown alone may see elsewhere.
  const parts = splitMessageParts(text).flatMap((part) => (part.kind === 'markdown' ? part.text : []));
  const tokens = [...new Set([text, ...parts])].flatMap((part) => messageMarkdown.lexer(part));
  messageMarkdown.walkTokens(tokens, (token: Token) => {
    if (token.type !== 'link' && token.type !== 'image') return;
    const { raw, href } = token;
    const isShown = !/^!?\[/.test(raw) || embeddedPicture.test(href);
    if (isShown || !leadsAway.test(href)) return;
    const label = token.type === 'link' ? (token.tokens ?? []).map((part) => part.raw).join('') : token.text;
    found.push({ raw, label, address: plain(href) });
  });
  return found;
}

function addressesOfBlocks(text: string): string[] {
  const found = splitMessageParts(text).flatMap((part) => {
    // As it is read: JSON may spell a letter by its number.
    const source =
      part.kind === 'ui'
        ? JSON.stringify(part.result)
        : part.kind === 'app'
          ? part.html
          : part.kind === 'mermaid'
            ? part.source
            : '';
    return source.match(/\bhttps?:(?:\\?\/){2}[^\s"'`<>]+/gi) ?? [];
  });
  return found.map((address) => plain(withoutEnd(address.replaceAll('\\/', '/'), /[).,;:!?\\]/)));
}

/** So that all of it is read as one address, wherever it stands. */
function plain(address: string): string {
  return address.replace(/[\s()"'<>`\\[\]]/g, (char) => `%${char.charCodeAt(0).toString(16).toUpperCase()}`);
}
