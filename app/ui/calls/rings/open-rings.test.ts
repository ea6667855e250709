import { expect, it } from 'vitest';
import type { ListedCall } from '../../../../common/records/call.ts';
import { liveCalls } from '../state/call-store.ts';
import { answerRing, openRings } from './open-rings.ts';

it('rings again for a call into which the person was rung before', () => {
  const ring = (until: number): ListedCall => ({
    ...{ callId: 'call_1', rowId: 'row', conversationId: 'chat', state: 'ringing' },
    ...{ calledBy: 'person', until },
  });
  const shown = (until: number) => {
    liveCalls.items.value = [{ id: 'call_1', ...ring(until) }];
    return openRings.value.length;
  };
  expect(shown(45)).toBe(1);
  answerRing(ring(45));
  expect([shown(45), shown(90)]).toEqual([0, 1]);
});
