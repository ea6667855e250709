import type { SecretFieldParts } from '../../../common/in-page/secret-fields.ts';
import type { SecretKeeper } from '../../../common/in-page/secret-keeper.ts';
import type { boxesOf } from './boxes-of.ts';

/** Where a picture of a document has to be black. */
export interface SecretPlaces {
  /** Left, top, right, bottom, in points of the frame. */
  boxes: number[][];
  /** The boxes of each frame in the document. */
  frames: number[][][];
}

/**
 * Finds them now. `known`: what stood in fields of the site before this document. `masked`: those of its texts that hold a
 * secret. Runs in the page.
 */
export function secretPlaces(
  keeper: SecretKeeper,
  { isPageField, pageRoots }: SecretFieldParts,
  boxes: typeof boxesOf,
  known: readonly string[],
  masked: readonly string[],
): SecretPlaces {
  keeper.learn(known);
  const covered: (Element | Range)[] = keeper.secretFields();
  const shown = keeper.remembersAny() || masked.length > 0 ? keeper.shown() : [];
  for (const { node, text } of shown) {
    const isMasked = masked.includes(text);
    if (isPageField(node)) {
      if (isMasked) covered.push(node);
    } else if (isMasked || keeper.repeats(text)) {
      const range = document.createRange();
      range.selectNodeContents(node);
      covered.push(range);
    }
  }
  const framesIn = (root: Document | ShadowRoot) => [
    ...root.querySelectorAll<HTMLIFrameElement>('iframe, frame, object, embed'),
  ];
  const pages = pageRoots(document)
    .flatMap(framesIn)
    .filter(({ contentWindow }) => contentWindow);
  return { boxes: covered.flatMap(boxes), frames: pages.map(boxes) };
}
