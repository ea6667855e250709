import type { ComponentChildren } from 'preact';

/** A path or an address in the text breaks between its parts, and not within a word. */
export function softBreaks(text: string): ComponentChildren {
  return text.split(/(?<=[/\\_])/).flatMap((part, place) => (place === 0 ? part : [<wbr key={place} />, part]));
}
