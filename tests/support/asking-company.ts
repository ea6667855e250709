import { humanId } from '../../common/ids.ts';
import { ingestBlockTodos } from '../../runtime/org/chat-blocks/block-todos.ts';
import { testCompany } from './test-company.ts';
import type { StandIns } from './test-services.ts';

export const reason = 'The printer needs it by noon, or the flyers are late.';
export const colour = {
  type: 'choice',
  id: 'colour',
  question: 'Which colour for the flyers?',
  options: [
    { label: 'Blue', value: 'b' },
    { label: 'Red', value: 'r' },
  ],
  todo: true,
};

/** The test company, where Ben asks in a chat with the owner and Ann. */
export async function askingCompany(standIns?: StandIns) {
  const company = await testCompany(standIns);
  const { services, ben, ann } = company;
  const chatId = company.chat([ben]);
  services.people.save({ id: ann, name: 'Ann', scopes: { spaces: 'all', assignAgents: true } });
  services.chats.setMembers(chatId, { add: [ann] }, humanId);
  return {
    ...company,
    chatId,
    /** Ben's line: the text, then the blocks. */
    ask(blocks: object[], text = reason, taskId?: string) {
      const body = [text, ...blocks.map((block) => `\`\`\`ui\n${JSON.stringify(block)}\n\`\`\``)].join('\n\n');
      const line = company.say(chatId, body, { authorId: ben, taskId, deliver: false });
      ingestBlockTodos(services, line);
      return line;
    },
    answers: () => services.chats.messages(chatId).flatMap(({ kind, body }) => (kind === 'answer' ? body : [])),
  };
}
