import { pastedIn } from './pasted-text.ts';

/** Whoever copies an address alone has picked it. */
const isAddressAlone = /^(?:\S+|[^<>@\n]{0,60}<[^<>\s]+>)$/;

/** What a person pasted is somebody else's, or was written for something else. */
export function isOthersWords(pasted: string): boolean {
  return pasted.trim() !== '' && !isAddressAlone.test(pasted.trim());
}

/** `pasted` as `pastedIn` takes it. */
export function holdsOthersWords(body: string, pasted: unknown): boolean {
  return pastedIn(body, pasted).some(({ start, end }) => isOthersWords(body.slice(start, end)));
}
