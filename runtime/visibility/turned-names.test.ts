import { expect, test } from 'vitest';
import { callMethod } from '../../tests/support/call-method.ts';
import { addColleague } from '../../tests/support/colleague.ts';
import { danasCompany } from '../../tests/support/test-company.ts';
import { addLinkedPc } from '../calendar/linked-pc.test-support.ts';

// Drawn from right to left, it reads "Dana".
const turned = '\u202eanaD\u202c';

test('a name that others have given shows as it is written, whatever turns round in it', async () => {
  const { services, mara, chat } = await danasCompany();
  const { db, agents, chats, people, pcs, tasks, files, numbers } = services;
  const { id } = addColleague(services, { name: 'Pia' });
  addLinkedPc(db, 'dev_pia00001', { personId: id });
  const room = chat([mara]);
  const { id: taskId } = await callMethod(services, 'tasks.create', { title: 'Buy', to: 'me' });
  const file = await files.put(Buffer.from('x'), 'a.txt');
  const line = chats.send({ conversationId: room, body: 'See', authorId: mara, authorKind: 'agent' });
  // As another PC's records come in.
  const names = {
    agents: 'name',
    conversations: 'title',
    people: 'name',
    devices: 'name',
    tasks: 'title',
    files: 'name',
  };
  for (const [table, column] of Object.entries(names)) db.run(`UPDATE ${table} SET ${column} = ?`, [turned]);
  // JSON may spell the sign by its number.
  const attached = String.raw`[{"fileId":"x","name":"\u202eanaD","mime":"a/b","size":1}]`;
  db.run('UPDATE messages SET attachments = ?', [attached]);
  expect([
    agents.get(mara)?.name,
    chats.require(room).title,
    people.nameOf(id),
    pcs.store.get('dev_pia00001')?.name,
    tasks.get(taskId)?.title,
    files.get(file.id)?.name,
    numbers.userOf(id)?.name,
    chats.message(line.id)?.attachments[0]?.name,
  ]).toEqual(Array(8).fill('anaD'));
  const { name } = await callMethod(services, 'people.save', { id, name: `${turned} Berg` });
  expect(name).toBe('anaD Berg');
});
