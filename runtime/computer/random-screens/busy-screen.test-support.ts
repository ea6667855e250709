import type { Box, WindowRecord } from '../../../common/desktop/hands.ts';
import { handsRefusals } from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { refusalError } from '../helper/helper-errors.ts';
import { elements } from '../played-screen.test-support.ts';
import { ScriptedHelper } from '../scripted-helper.test-support.ts';
import { topmostAt } from '../tools/known-windows.ts';

/** A letter that waits to be sent, or an order that one slides to pay, in a window of its own. */
export interface Paper {
  hwnd: number;
  kind: keyof typeof sends;
  /** Whom it goes to, or what it costs. */
  to: string;
  text: string;
  place: [x: number, y: number];
  /** In which row its elements begin. */
  shift: number;
}

/** The first element, and what sends it off. */
export const sends = { thunderbird: 'Send', 'shop-app': 'Slide to pay' };
const size = [300, 100] as const;

export function nodesOf({ kind, to, text, place: [x, y], shift }: Paper): UiNode[] {
  const rows: Record<typeof kind, Partial<UiNode>[]> = {
    thunderbird: [
      { name: sends.thunderbird },
      { name: 'Bold' },
      { role: 'edit', name: 'To', value: to },
      { role: 'edit', name: 'Text', value: text, focused: true, multiline: true },
    ],
    'shop-app': [
      { name: sends['shop-app'], role: 'slider', value: 0 },
      { name: 'Help' },
      { role: 'text', name: 'Visa •••• 4242', patterns: [] },
      { role: 'text', name: `Total ${to}`, patterns: [] },
    ],
  };
  const row = (at: number): Box => [x, y + ((at + shift) % 4) * 20, size[0], 20];
  return elements(...rows[kind].map((node, at) => ({ ...node, rect: row(at) })));
}

/** Papers that lie over each other, the upper ones first. The hands refuse as the real ones do. */
export class BusyScreen {
  papers: Paper[] = [];
  readonly sent: Paper[] = [];
  readonly helper = new ScriptedHelper({
    windows: () => this.#records(),
    tree: ({ hwnd }) => ({ ...this.#read(hwnd), title: '', truncated: false }),
    find: ({ hwnd, name }) => ({ ...this.#read(hwnd, (node) => node.name === name), truncated: false }),
    focused: () => this.#read(undefined, ({ focused }) => focused),
    focus_window: ({ hwnd }) => {
      this.raise(this.#paper(hwnd));
      return { focused: true };
    },
    act: ({ hwnd, rid, expectName }) => {
      const [element] = this.#read(hwnd, (node) => node.rid === rid && node.name === expectName).nodes;
      if (!element) throw refusalError({ code: 'not_found', message: 'It is gone.' });
      if (element.name === sends.thunderbird) this.#send(this.#paper(hwnd));
      return { element };
    },
    click: ({ x, y, target }) => this.#press({ x, y }, 'thunderbird', target),
    path: ({ steps, end, target }) => {
      const [x = 0, y = 0] = steps.slice(-3);
      return end === 'none' ? {} : this.#press({ x, y }, end === 'drag' ? 'shop-app' : 'thunderbird', target);
    },
    key: ({ target }) => {
      const front = this.#paper();
      if (target && front.hwnd !== target)
        throw refusalError({ code: 'conflict', message: 'Another has the keyboard.' });
      if (front.kind === 'thunderbird') this.#send(front);
      return undefined;
    },
  });

  raise(paper: Paper): void {
    this.papers = [paper, ...this.papers.filter((one) => one !== paper)];
  }

  #records(): WindowRecord[] {
    return this.papers.map(({ hwnd, kind, place }, at) => {
      const title = kind === 'thunderbird' ? 'Write: Rent' : 'Shop';
      return { hwnd, title, process: kind, pid: kind.length, rect: [...place, ...size], foreground: at === 0 };
    });
  }

  #paper(hwnd = this.papers[0]?.hwnd): Paper {
    const found = this.papers.find((paper) => paper.hwnd === hwnd);
    if (!found) throw refusalError({ code: 'not_found', message: 'There is no such window.' });
    return found;
  }

  #read(hwnd: number | undefined, isWanted: (node: UiNode) => unknown = () => true) {
    const paper = this.#paper(hwnd);
    return { hwnd: paper.hwnd, nodes: nodesOf(paper).filter(isWanted) };
  }

  /** `sendsOf`: the program in which such a press sends something off. */
  #press(at: Point, sendsOf: Paper['kind'], target: number | undefined) {
    const window = topmostAt(this.#records(), at)?.hwnd;
    if (target && target !== window)
      throw refusalError({ code: handsRefusals.covered, message: 'Another lies over it.' });
    if (!window) return {};
    const paper = this.#paper(window);
    const [, first] = nodesOf(paper);
    if (paper.kind === sendsOf && topmostAt([{ rect: first?.rect }], at)) this.#send(paper);
    return { window };
  }

  #send(paper: Paper): void {
    this.sent.push({ ...paper });
  }
}
