import { expect, test } from 'vitest';
import { testServices } from '../../tests/support/test-services.ts';
import { mediaSelect, mediaVisibility } from './media-query.ts';

test('an agent sees the media of the chats it is in, and described media of no chat', async () => {
  const { db } = await testServices();
  db.exec(`
    INSERT INTO conversations (id, title, created_by, created_at, updated_at)
      VALUES ('in', '', 'human', 0, 0), ('left', '', 'human', 0, 0);
    INSERT INTO members (conversation_id, member_id, kind, joined_at, left_at)
      VALUES ('in', 'ada', 'agent', 0, NULL), ('left', 'ada', 'agent', 0, 1), ('left', 'bob', 'agent', 0, NULL)`);
  const media = { a: ['in', null], b: ['left', 'bob'], c: [null, 'bob'], d: [null, null] };
  for (const [id, place] of Object.entries(media)) {
    db.run("INSERT INTO files (id, name, mime, size, created_at) VALUES (?, '', '', 0, 0)", [id]);
    db.run(
      `INSERT INTO media (file_id, conversation_id, described_by, kind, mime, name, created_at, updated_at)
       VALUES (?, ?, ?, '', '', '', 0, 0)`,
      [id, ...place],
    );
  }
  const seenBy = (kind: string, id: string) => {
    const { sql, params } = mediaVisibility({ kind, id });
    return db.all(`${mediaSelect} WHERE ${sql} ORDER BY m.file_id`, params).map((row) => row.file_id);
  };

  expect(seenBy('agent', 'ada')).toEqual(['a', 'c']);
  expect(seenBy('human', 'human')).toEqual(Object.keys(media));
});
