import { oneLine } from '../../../../common/text/cut-text.ts';
import { joined } from '../../../../common/text/wording.ts';

// Each pattern reads a text whose white space is single blanks.
const silentTag = /< ?\/? ?silent ?\/? ?>/i;
export const speakerTag = /^< ?as name ?= ?"([^"<>]*)" ?\/? ?>/i;
export const stopTag = /< ?main[ _]stop\b[^<>]*>?/i;
const passedOn = /< ?main[ _](now|next) ?>?(.*?)(?:< ?\/ ?main[^<>]*>?|(?=< ?main[ _](?:now|next)\b)|$)/gi;
const ownTags = /< ?\/? ?(?:silent\b|main(?:[ _](?:now|next|stop))?\b|as\b(?: name ?= ?"[^"<>]*"?)?) ?\/? ?>?/gi;
const otherTags = /<\/?[a-z][^<>]*>|<(?:\/?[a-z][^<>]*|\/?)$/gi;

/** What the free voice's model answered. */
export interface VoiceAnswer {
  silent?: true;
  say?: string;
  /** The person wants the agents' work stopped. */
  stop?: true;
  /** For the agent's work: into its running turn, or for its next step. */
  now?: string;
  next?: string;
}

export function parseVoiceAnswer(answer: string): VoiceAnswer {
  const text = oneLine(answer);
  if (silentTag.test(text)) return { silent: true };
  const found: VoiceAnswer = stopTag.test(text) ? { stop: true } : {};
  const said = text.replace(speakerTag, '').replace(passedOn, (_, when: string, block: string) => {
    const part = when.toLowerCase() === 'now' ? 'now' : 'next';
    found[part] = joined(' ', [found[part], withoutTags(block)]);
    return ' ';
  });
  return { ...found, say: withoutTags(said) };
}

/** An answer in which several speak, cut where each of them begins. */
export function speakerParts(answer: string): string[] {
  const parts = answer.replace(/\s+/g, ' ').split(/(?=< ?as name ?= ?"[^"<>]*" ?\/? ?>)/i);
  return parts.filter((part) => part.trim());
}

/** Of an answer that is still being written, what may be spoken already. */
export function spokenSoFar(text: string): string {
  const said = text.replace(/\s+/g, ' ').trimStart().replace(speakerTag, '').trimStart();
  return said.split('<', 1).join('');
}

export function withoutTags(text: string): string {
  return oneLine(text.replace(ownTags, ' ').replace(otherTags, ' '));
}
