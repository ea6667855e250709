import { attempt } from '../../../../common/attempt.ts';

const maxDrawn = 200_000;

/**
 * The page's own thread draws a picture, and parts that each repeat another ten times make a billion shapes of one
 * kilobyte. A drawing that cannot be weighed counts as heavy.
 */
export function isHeavyDrawing(svg: string): boolean {
  const drawing = new DOMParser().parseFromString(svg, 'image/svg+xml');
  const weights = new Map<Element, number>();

  function referencedBy({ attributes }: Element): Element[] {
    return [...attributes].flatMap(({ localName, value }) => {
      const id = (localName === 'href' ? /#(.*\S)/ : /url\(\s*["']?#([^"')\s]+)/).exec(value)?.[1];
      return (id && drawing.getElementById(decodeURIComponent(id))) || [];
    });
  }

  function weigh(element: Element): number {
    let weight = weights.get(element);
    if (weight !== undefined) return weight;
    // A part that leads back to itself is not drawn again.
    weights.set(element, 0);
    const parts = [...element.children, ...(element.localName === 'a' ? [] : referencedBy(element))];
    weight = parts.reduce((sum, part) => sum + weigh(part), 1);
    weights.set(element, weight);
    return weight;
  }

  if (drawing.querySelector('parsererror')) return true;
  return (attempt(() => weigh(drawing.documentElement)) ?? Infinity) > maxDrawn;
}
