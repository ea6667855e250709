import { expect, test } from 'vitest';
import type { Attachment } from '../../../../common/records/message.ts';
import { restOf } from './sent-elsewhere.ts';

const file = (fileId: string, name: string, original?: string): Attachment => {
  return { fileId, name, original, mime: 'image/jpeg', size: 1 };
};

test('what was sent elsewhere leaves the composer: also a photo that others get as a copy, and no namesake in content', () => {
  const [photo, june, july] = [file('a', 'sea.jpg'), file('b', 'june.csv'), file('b', 'july.csv')];
  const sent = { text: 'Look', attachments: [file('copy', 'sea.jpg', 'a'), june] };
  const draft = { text: 'Look here', attachments: [photo, june, july] };
  expect(restOf(draft, sent)).toEqual({ text: 'here', attachments: [july] });
});
