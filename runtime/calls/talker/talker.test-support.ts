import { humanId } from '../../../common/ids.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { callsOn } from '../log/calls.test-support.ts';

type Company = Awaited<ReturnType<typeof testTurns>>;
type Attempt = Awaited<ReturnType<Company['next']>>;

/** A free call with these agents. The test is its page, the model that speaks, and the agents at work. */
export async function spokenCall(agentsOf: (company: Company) => string[] = ({ mara }) => [mara]) {
  const steered: string[] = [];
  const steer = async (_: string, text: string) => steered.push(text) > 0;
  const company = await testTurns({ engine: { steer } });
  const { services, attempts, chat } = company;
  const { timers } = callsOn(services);
  services.settings.update({ profile: { name: 'Dana' } });
  const chatId = chat(agentsOf(company));
  const { callId } = await callMethod(services, 'calls.start', { conversationId: chatId });
  await settled();

  const take = async (isMeant: (attempt: Attempt) => boolean) => {
    await settled();
    const [attempt] = attempts.splice(attempts.findIndex(isMeant) >>> 0, 1);
    if (!attempt) throw new Error('Nobody is asked.');
    return attempt;
  };
  const nameOf = (id: string) => services.agents.get(id)?.name ?? (id === humanId ? 'Dana' : id);
  return {
    ...company,
    timers,
    chatId,
    callId,
    steered,
    take,
    /** The person says it. With `cut` they spoke over an answer. */
    async hear(body: string, cut = false): Promise<void> {
      const speech = { source: 'endpoint', live: true, cut };
      await callMethod(services, 'messages.send', { conversationId: chatId, body, speech });
      await settled();
    },
    /** What the model of the free voice is to answer. */
    asked: () => take(({ system }) => system.stable.startsWith('I am the live voice')),
    /** The next turn of an agent. */
    atWork: (agentId: string) => take((attempt) => attempt.agentId === agentId),
    /** The device reads the newest line with these words, and hears the person after `heardChars`. */
    async read(words: string, heardChars?: number): Promise<void> {
      const messageId = services.chats.messages(chatId).findLast(({ body }) => body.includes(words))?.id;
      await callMethod(services, 'calls.reading', { callId, messageId, on: true });
      await callMethod(services, 'calls.reading', { callId, messageId, on: false, heardChars });
      await settled();
    },
    hangUp: async () => {
      await callMethod(services, 'calls.end', { callId });
      await settled();
    },
    /** What stands in the chat. */
    lines: () =>
      services.chats
        .messages(chatId)
        .flatMap(({ kind, authorId, body, state }) =>
          kind === 'text' ? `${nameOf(authorId)}: ${body}${state === 'final' ? '' : ` (${state})`}` : [],
        ),
  };
}
