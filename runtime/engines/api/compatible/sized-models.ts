// Ollama gives a model a small context and silently drops what does not fit, so turns go to derived models.
import { answerRoom } from '../../../models/http/context-size-error.ts';
import { tokensForChars } from '../../shared/tokens-for-chars.ts';

const prefix = 'tamsel-ctx/';
const smallestSize = 16_384;

export function isSizedModel(model: string): boolean {
  return model.startsWith(prefix);
}

export function sizedModelName(model: string, size: number): string {
  const name = model
    .toLowerCase()
    .replace(/[^a-z0-9._-]+/g, '-')
    .replace(/^-+|-+$/g, '');
  return `${prefix}${name || 'model'}:${size % 1024 === 0 ? `${size / 1024}k` : size}`;
}

export function contextNeed(requestChars: number): number {
  return tokensForChars(requestChars) + answerRoom;
}

/** Sizes double, so that a growing conversation seldom makes the server load its model anew. */
export function contextSizeFor(requestChars: number, max: number): number | undefined {
  const need = contextNeed(requestChars);
  let size = smallestSize;
  while (size < need) size *= 2;
  return need <= max ? Math.min(size, max) : undefined;
}
