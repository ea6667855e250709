import type { FrameText } from '../browser/element-facts.ts';
import { cardField } from './filled-fields.ts';

/** What `frameWords` needs there. */
export const frameReading = { most: 2000, cardField };

/** What a person reads in this frame, and whether they could enter a card there; null while its page is still to come. */
export function frameWords({ most, cardField: fields }: typeof frameReading): FrameText | null {
  const takesCard = [...document.querySelectorAll(fields)].some((field) => field.checkVisibility());
  const { readyState, body } = document;
  // biome-ignore lint/performance/useDomNodeTextContent: what is hidden must not count as shown.
  const text = body?.innerText.trim().slice(0, most) ?? '';
  if (readyState === 'loading' || (readyState !== 'complete' && !text)) return null;
  if (location.href !== 'about:blank') return { text, takesCard };
  // Each frame begins as an empty page of whoever made it. One in a sandbox can't see what is to come.
  const { src = '', srcdoc = '', data = '' } = (window.frameElement ?? {}) as Partial<Record<string, string>>;
  const isToCome = window.frameElement ? srcdoc || !/^(?:about:|javascript:|$)/i.test(src || data) : !text;
  return isToCome ? null : { text, takesCard };
}

/** Whether anybody sees the frame in this element. Many only count visitors. */
export function isSeenFrame(owner: Element | null): boolean {
  if (!owner?.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false;
  // Some frames are as high as what is in them, so at first they have no height.
  const { width, right, bottom } = owner.getBoundingClientRect();
  return width > 2 && right + scrollX > 0 && bottom + scrollY > 0;
}
