import { expect, test } from 'vitest';
import { BubbleDrag } from './bubble-drag.ts';

const home = { x: 100, y: 100 };
const at = (x: number) => ({ x, y: 100 });

test.each([
  ['a tap', [107], 107, []],
  ['a pull', [109, 200], 200, ['pull 109', 'move 200', 'drop 200']],
  ['a pull and back home', [140, 121], 123, ['pull 140', 'move 100', 'park 100']],
  ['a pull that ends beside its home', [140, 130], 123, ['pull 140', 'move 130', 'drop 123']],
])('%s', (_, moves, end, wanted) => {
  const drag = new BubbleDrag(home, () => home);
  const told = [...moves.map((x) => drag.move(at(x))), drag.up(at(end))].flatMap((message) => message ?? []);
  expect(told.map(({ t, x }) => `${t.slice('bubble.'.length)} ${x}`)).toEqual(wanted);
});

test('a gesture that the system takes away leaves the bubble where it was last', () => {
  const drag = new BubbleDrag(home, () => home);
  drag.move(at(300));
  expect(drag.cancel()).toEqual({ t: 'bubble.drop', ...at(300) });
});
