import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';

/** The first `max` characters, and " …" when there were more. */
export function withDots(text: string, max: number): string {
  return text.length > max ? `${firstChars(text, max)} …` : text;
}

/** Stored words as part of one line for the model. They are masked first: a secret that the cut halves is not found. */
export function shownText({ secrets }: Pick<Services, 'secrets'>, text: string, max: number): string {
  return withDots(oneLine(secrets.redact(text)), max);
}

/** Blocks of lines with an empty line between them; empty ones are left out. */
export function paragraphs(...blocks: (string | false | undefined)[]): string {
  return blocks.filter(Boolean).join('\n\n');
}

/** Nothing without a text. */
export function headed(heading: string, text: string | undefined): string {
  return text ? `${heading}\n${text}` : '';
}
