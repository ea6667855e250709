import { attempt } from '../../../../common/attempt.ts';
import { splitWhatIHave } from '../../../../common/org/instruction-sections.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { Run } from '../../../../common/records/run.ts';
import { dotted } from '../../../../common/text/wording.ts';
import { chatModelHint } from '../../../models/chat-model-choice.ts';
import { modelName } from '../../../models/tools/set/wish-answer.ts';
import type { Services } from '../../../services.ts';
import { headed, paragraphs, withDots } from '../texts.ts';

const maxFactChars = 16_000;
const factsHeading = 'What it has here – its standing facts and agreements with the person (its SYSTEM.md):';

interface Briefed {
  agent: Agent;
  mode?: string;
  conversationId?: string;
  taskId?: string;
}

/** Who the agent is, for the companion's conversation. */
export function besideBrief(services: Services, about: Briefed): string {
  const name = profileName(services);
  const who = whoItIs(services, about) + (name && ` The person is ${name}.`);
  return services.secrets.redact(paragraphs(who, headed(factsHeading, standingFacts(services, about.agent.id))));
}

/** Who the agent is and what it does now, for the companion's tool loop. */
export function agentBrief(services: Services, about: Briefed): string {
  const facts = headed(factsHeading, standingFacts(services, about.agent.id));
  const now = [runLine, taskLine, pickLine, contextLine].map((line) => attempt(() => line(services, about)));
  return services.secrets.redact(
    paragraphs(whoItIs(services, about), facts, headed('## Now', now.filter(Boolean).join('\n'))),
  );
}

export function profileName({ settings }: Services): string {
  return attempt(() => settings.get().profile.name.trim()) ?? '';
}

/** Of the agent's last runs, those that are no part of a split and name a model; newest first. */
export function modelRuns({ runs }: Services, agentId: string, limit: number): Run[] {
  return runs.list(agentId, limit).filter(({ splitId, model }) => !splitId && model);
}

function whoItIs({ modes }: Services, { agent, mode = agent.mode }: Briefed): string {
  const { name, role, team } = agent;
  const modeName = attempt(() => modes.get(mode).name) ?? mode;
  return `# The agent I work beside\n${name}${role && ` – ${role}`}${team ? `, team ${team}` : ''}; it works in the mode ${modeName}.`;
}

function standingFacts({ agents, secrets }: Services, agentId: string): string {
  const [, ...lines] = splitWhatIHave(attempt(() => agents.instructions(agentId).forOwnerAlone()) ?? '').tail.split(
    '\n',
  );
  const facts = lines.map((line) => line.trimEnd()).filter(Boolean);
  return withDots(secrets.redact(facts.join('\n')), maxFactChars);
}

function runLine(services: Services, { agent }: Briefed) {
  const [run] = modelRuns(services, agent.id, 20);
  return (
    run && `- It runs on ${dotted([run.engine, modelName(services, run.model), run.effort && `effort ${run.effort}`])}.`
  );
}

function taskLine({ tasks }: Services, { taskId }: Briefed) {
  const task = taskId ? tasks.repo.get(taskId) : undefined;
  return task && `- Its task: "${task.title}" (${task.status}).`;
}

function pickLine(services: Services, { agent, conversationId }: Briefed) {
  const { pin, effort, temperature } = conversationId ? chatModelHint(services, conversationId, agent.id) : {};
  const picked = dotted([
    modelName(services, pin),
    effort && `effort ${effort}`,
    temperature !== undefined && `temperature ${temperature}`,
  ]);
  const person = profileName(services) || 'The person';
  return picked && `- ${person} picked ${picked} for it for their newest message – what they want now.`;
}

function contextLine(services: Services, { agent }: Briefed) {
  const { inputTokens, modelCalls } =
    modelRuns(services, agent.id, 20).find((run) => run.inputTokens && run.modelCalls) ?? {};
  return (
    inputTokens &&
    modelCalls &&
    `- Its context: about ${Math.round(inputTokens / modelCalls / 1000)}k tokens per model call.`
  );
}
