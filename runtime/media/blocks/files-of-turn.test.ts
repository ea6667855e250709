import { expect, test } from 'vitest';
import { attachmentOf } from '../../../common/records/message.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { filesOfTurn } from './files-of-turn.ts';

test('a colleague gets what they see and what was made for them, and nothing of the owner’s chat', async () => {
  const { services, ben, ann, chat, say } = await testCompany();
  const [own, shared] = [chat([ben]), chat([ben], { people: [ann] })];
  const store = (text: string) => services.files.put(Buffer.from(text), `${text}.txt`);
  const [pay, plan, made] = [await store('pay'), await store('plan'), await store('made')];
  say(own, '', { attachments: [attachmentOf(pay)] });
  say(shared, '', { attachments: [attachmentOf(plan)] });
  services.media.record(made, shared);
  const { id: runId } = services.runs.start({ agentId: ben, trigger: 'message', conversationId: shared });
  noteColleagues(services, runId, [ann]);
  const handed = async (chatId?: string) => {
    const { attachments } = await filesOfTurn(services, { agentId: ben, runId, chatId }, [pay.id, plan.id, made.id]);
    return attachments.map(({ name }) => name);
  };
  expect(await handed(shared)).toEqual(['plan.txt', 'made.txt']);
  expect(await handed()).toEqual(['plan.txt', 'made.txt']);
  expect(await handed(own)).toEqual(['pay.txt', 'plan.txt', 'made.txt']);
});
