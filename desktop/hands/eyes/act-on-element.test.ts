import { expect, test } from 'vitest';
import type { Accessibility } from './accessibility.ts';
import { actOnElement } from './act-on-element.ts';
import type { Element } from './read-element.ts';

const element: Element = {
  ref: { name: ':1.5', path: '/1' },
  role: 0,
  node: { d: 0, p: -1, rid: ':1.5/1', role: 'dataitem', patterns: ['invoke'] },
  has: () => true,
  childCount: 0,
};

/** The name of the action that was done, of those that an element has. */
async function done(action: 'invoke' | 'collapse', ...names: string[]): Promise<string | undefined> {
  let did: string | undefined;
  const a11y: Pick<Accessibility, 'ask'> = {
    ask: async (_ref, _facet, member, _signature, at) => {
      if (member === 'GetActions') return [names.map(() => ['Aktivieren', '', ''])];
      if (member === 'GetName') return [names[Number(at)]];
      did = names[Number(at)];
      return [true];
    },
  };
  await actOnElement(a11y as Accessibility, element, { action });
  return did;
}

test('a press does what a press does, in whatever language its program names it, and nothing else', async () => {
  expect(await done('invoke', 'expand or contract', 'edit', 'activate')).toBe('activate');
  expect(await done('collapse', 'edit', 'expand or contract')).toBe('expand or contract');
  expect(await done('invoke', 'switch')).toBe('switch');
  await expect(done('invoke', 'SetFocus')).rejects.toThrow('cannot be pressed by itself: click it');
  await expect(done('invoke')).rejects.toThrow('cannot be pressed');
});
