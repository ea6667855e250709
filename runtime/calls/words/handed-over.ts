import { textPortion } from '../../../common/portion.ts';

/** More than a voice says of one order, whose model is asked to be short. */
const maxChars = 4000;

/** What a voice hands to its agent's work, or what was said to it. */
export function handedOver(masked: string): string {
  return textPortion(masked, maxChars, (left) => `${left} more characters: what was said stands in the call's chat`);
}
