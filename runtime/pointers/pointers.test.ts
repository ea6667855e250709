import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RuntimeEvents } from '../../common/events.ts';
import type { PointerPoint } from '../../common/records/pointer.ts';
import { EventBus } from '../storage/event-bus.ts';
import { Pointers } from './pointers.ts';

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

const surface = 'agent:1.1.5/t1';
const ada = { kind: 'person', id: 'human', name: 'Ada' } as const;
const cody = { kind: 'agent', id: '1.1.5', name: 'Cody' } as const;

function playedPointers() {
  const bus = new EventBus();
  const told: RuntimeEvents['pointers.changed'][] = [];
  bus.on('pointers.changed', (change) => told.push(change));
  return { told, pointers: new Pointers({ bus, clock: { now: () => Date.now() } }) };
}

test('a busy pointer is told of ten times a second at most, its last place always', () => {
  const { told, pointers } = playedPointers();
  for (let x = 1; x <= 10; x++) {
    pointers.point({ surface, actor: ada, x, y: 0 });
    vi.advanceTimersByTime(3);
  }
  vi.advanceTimersByTime(1000);
  expect(told.map(({ points }) => points[0]?.x)).toEqual([1, 10]);
  const often = () => pointers.pointOften({ surface, actor: ada, x: 1, y: 1 });
  const kept = [often(), often()];
  vi.advanceTimersByTime(100);
  expect([...kept, often()]).toEqual([true, false, true]);
});

const points: [Partial<PointerPoint>, ageMs: number, line: string][] = [
  [{}, 0, 'Ada (person) is moving at 3,4'],
  [
    { target: { role: 'button', name: 'Save  changes', ref: 'e4' } },
    0,
    'Ada (person) is moving over button "Save changes" [ref=e4]',
  ],
  [{}, 20_000, 'Ada (person) rests at 3,4, last move 20 s ago'],
  [{ action: 'click' }, 89_000, 'Ada (person) clicked at 3,4, 89 s ago'],
  [{ action: 'type' }, 91_000, 'Ada (person) typed at 3,4, 2 min ago'],
  [{}, 300_000, ''],
  [{ actor: cody, action: 'type' }, 1400, 'Cody (agent) is typing at 3,4, just now'],
  [{ actor: cody }, 15_000, ''],
];

test.each(points)('%j of %i ms ago reads "%s" to an agent', (given, age, line) => {
  const { pointers } = playedPointers();
  pointers.point({ surface, actor: ada, x: 3.2, y: 3.9, ...given });
  vi.advanceTimersByTime(age);
  expect(pointers.line(surface, 'another')).toBe(line);
  expect(pointers.line(surface, given.actor?.id ?? 'human')).toBe('');
  expect(pointers.on(surface)).toHaveLength(age < 15_000 ? 1 : 0);
});

test('the surface that was left alone longest makes room', () => {
  const { pointers } = playedPointers();
  for (let index = 0; index <= 200; index++) {
    vi.advanceTimersByTime(1);
    pointers.point({ surface: `side:${index}`, actor: cody, x: 0, y: 0 });
  }
  expect([0, 1, 200].map((index) => pointers.on(`side:${index}`).length)).toEqual([0, 1, 1]);
});
