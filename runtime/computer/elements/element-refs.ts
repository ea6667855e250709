import type { Box } from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';

/** An element of a window, as it was when an agent read it last. */
export interface SeenElement {
  hwnd: number;
  rid: string;
  name: string;
  role: string;
  rect?: Box;
  patterns?: string[];
}

/** Short names ("e12") for what an agent has read. An element keeps its name until it is forgotten as the oldest. */
export class ElementRefs {
  readonly #refs = new Map<string, string>();
  readonly #elements = new Map<string, SeenElement>();

  /** Tables that share `counter` never give one name to two elements. */
  constructor(
    private readonly counter: { next: number } = { next: 1 },
    private readonly capacity = 4000,
  ) {}

  ref(element: SeenElement): string {
    const key = keyOf(element);
    const ref = this.#refs.get(key) ?? `e${this.counter.next++}`;
    this.#refs.set(key, ref);
    this.#elements.delete(ref);
    this.#elements.set(ref, element);
    for (const [oldest, forgotten] of this.#elements) {
      if (this.#elements.size <= this.capacity) break;
      this.#elements.delete(oldest);
      this.#refs.delete(keyOf(forgotten));
    }
    return ref;
  }

  refOf(hwnd: number, { rid, name = '', role, rect, patterns }: UiNode): string {
    return this.ref({ hwnd, rid, name, role, rect, ...(patterns.length > 0 && { patterns }) });
  }

  /** Whether this very element has been read, under whatever ref. */
  has(element: Pick<SeenElement, 'hwnd' | 'rid'>): boolean {
    return this.#refs.has(keyOf(element));
  }

  /** As agents write it: "e12", "ref=e12" or "[ref=e12]". */
  get(text: string): SeenElement | undefined {
    return this.#elements.get(
      text
        .trim()
        .replace(/^\[?ref=/, '')
        .replace(/\]$/, ''),
    );
  }
}

function keyOf({ hwnd, rid }: Pick<SeenElement, 'hwnd' | 'rid'>): string {
  return `${hwnd}:${rid}`;
}
