import { signal } from '@preact/signals';
import { expect, test } from 'vitest';
import { findLine } from '../../data/lines/lines-store.ts';
import { dropTranscribing, showTranscribing } from './transcribing.ts';

test('a line that is still being heard shows its words as they come', () => {
  const heard = signal('');
  const shown = () => findLine('ch_a', 'msg_a')?.body;
  showTranscribing({ id: 'msg_a', conversationId: 'ch_a', body: 'Ben:', attachments: [] }, () => heard.value);
  expect(shown()).toBe('Ben:');
  heard.value = 'call the roofer';
  expect(shown()).toBe('Ben: call the roofer');
  dropTranscribing('ch_a', 'msg_a');
  heard.value = 'call the roofer today';
  expect(shown()).toBeUndefined();
});
