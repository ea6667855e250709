// What colleagues tell an agent in a group is noted in a look of its own. The companion beside the agent knows what the owner
// said in private; this one is shown what those colleagues may read, notes their words under their names, and forgets all else.
import { isPersonId } from '../../../../common/ids.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { lastChars } from '../../../../common/text/cut-text.ts';
import { isMeaningfulText } from '../../../../common/text/meaningful-text.ts';
import { answerObject, strictObject } from '../../../models/helper-calls/answer-object.ts';
import { boundWords } from '../../../models/helper-calls/bound-words.ts';
import type { StructuredRunner } from '../../../models/helper-calls/structured-runner.ts';
import type { Services } from '../../../services.ts';
import { colleagueView } from '../../../visibility/colleague-turn.ts';
import { subconsciousId } from '../author.ts';
import { chatLines, readableLines, withoutPicked, withoutStrangers } from '../chat-lines.ts';
import { AgentMind } from '../mind/agent-mind.ts';
import { keptNotes } from '../mind/answer-format.ts';
import { hitLines } from '../mind/hit-lines.ts';
import { keepNotes } from '../mind/keep-notes.ts';
import { colleaguesPrompt } from '../mind/mind-prompt.ts';
import type { SubconsciousMind } from '../mind/subconscious-mind.ts';
import { headed, paragraphs } from '../texts.ts';

const linesRead = 12;
const maxChars = 9000;
const schema = strictObject({ keep: keptNotes });

export interface ColleaguesTurn {
  agent: Agent;
  thread: string;
  runId: string;
  conversationId: string;
}

export async function noteColleaguesWords(
  services: Services,
  { agent, thread, runId, conversationId }: ColleaguesTurn,
  runner: StructuredRunner,
  minds: Pick<SubconsciousMind, 'heard'>,
): Promise<void> {
  const heard = minds.heard();
  const key = `${agent.id} ${conversationId}`;
  const view = colleagueView(services, runId);
  const bound = boundWords(services, agent.id);
  const read = readableLines(services, agent.id, conversationId, { limit: linesRead }).filter((line) =>
    view?.reads(line),
  );
  const open = withoutStrangers(services, agent.id, bound.picked ? read : withoutPicked(read));
  const mind = new AgentMind(agent.id, [], services.clock.now(), bound);
  const said: string[] = [];
  const lines = chatLines(services, agent.id, open, { chars: maxChars, ownMark: ' (the agent)' }).map((line) => {
    const { id, seq, authorId } = line.message;
    // A note is from new lines of theirs alone, so only these have numbers.
    if (!isPersonId(authorId) || seq <= (heard.get(key) ?? 0)) return line.text;
    said.push(line.body);
    return `[${mind.tell(id)}] ${line.text}`;
  });
  if (!said.some(isMeaningfulText)) return;

  const request = { agent, thread, runId, conversationId, from: 'person', said: said.at(-1) ?? '' } as const;
  const searched = [request.said, lastChars(said.slice(0, -1).join('\n'), 3000)];
  const prompt = paragraphs(
    headed('The chat, its newest lines (oldest first):', lines.join('\n')),
    await hitLines(services, mind, request, searched),
    'My answer as one JSON object.',
  );
  const answer = answerObject(
    await runner({
      purpose: subconsciousId,
      system: colleaguesPrompt,
      prompt: services.secrets.redact(prompt),
      schema,
    }),
  );
  // An answer from before a forgetting could bring the forgotten words back.
  if (!answer || minds.heard() !== heard) return;
  heard.set(key, open.at(-1)?.seq ?? 0);
  await keepNotes(services, mind, request, answer.keep);
}
