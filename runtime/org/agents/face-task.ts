import { humanId } from '../../../common/ids.ts';
import { origins } from '../../../common/origin.ts';
import type { Agent } from '../../../common/records/agent.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { generationRoutes } from '../../media/making/routes/generation-routes.ts';
import type { Services } from '../../services.ts';
import type { NewTask } from '../../tasks/work/changes/create-task.ts';

const firstStartMs = 5 * minuteMs;
const startGapMs = 90 * secondMs;

interface FaceTaskOptions {
  startInMs?: number;
  /** When the person asked for a new portrait. */
  again?: number;
}

/**
 * Gives an agent the task of making its own portrait and voice, once, or with `again` a new portrait. The task's id;
 * nothing for an agent that has both, is archived or works on another PC. The first portrait waits until something here
 * can make pictures.
 */
export function createFaceTask(services: Services, agent: Agent, options: FaceTaskOptions = {}): string | undefined {
  const { startInMs = firstStartMs, again } = options;
  const create = () => {
    if (agent.archivedAt !== undefined || services.pcs.agentElsewhere(agent.id)) return;
    // Tests switch the unasked tasks off, or each agent they hire would bring a task along.
    if (again === undefined && services.outside.env.TAMSEL_FACE_TASKS === 'off') return;
    if (again === undefined && agent.avatar.kind !== 'image' && !makesPictures(services)) return;
    const task = again === undefined ? firstFace(agent, services.clock.now() + startInMs) : newPortrait;
    const clientId = again === undefined ? `face-voice:${agent.id}` : `new-portrait:${agent.id}:${again}`;
    return (
      task &&
      services.tasks.create(
        { ...task, origin: origins.face, assigneeKind: 'agent', assigneeId: agent.id },
        { clientId },
      ).id
    );
  };
  return guarded(services.log, 'face task not made', create, { agentId: agent.id });
}

/** Gives the agents their tasks, also those that wait for the first image model. Gives the function that stops it. */
export function keepFacesMade(services: Services): () => void {
  createFaceTasks(services);
  if (makesPictures(services)) return () => {};
  const stop = services.bus.on('models.updated', () => {
    if (!makesPictures(services)) return;
    stop();
    createFaceTasks(services);
  });
  return stop;
}

/** For every agent; the tasks begin one after the other. Counts them. */
function createFaceTasks(services: Services): number {
  let count = 0;
  for (const agent of services.agents.list()) {
    if (createFaceTask(services, agent, { startInMs: firstStartMs + count * startGapMs })) count++;
  }
  return count;
}

function makesPictures(services: Services): boolean {
  return (
    guarded(services.log, 'ways to a picture not read', () => generationRoutes(services, 'image').first) !== undefined
  );
}

const followSkill = 'Open the skill agent-portrait and follow it.';
const portraitDone = 'agents.list shows my avatar as image and my look line.';

const newPortrait: NewTask = {
  title: 'Make a new portrait',
  notes: `${followSkill}\nThe person asked me for a new portrait.`,
  doneWhen: portraitDone,
  createdBy: humanId,
};

function firstFace({ id, avatar, voice }: Agent, until: number): NewTask | undefined {
  const hasFace = avatar.kind === 'image';
  const missing = presentTexts([!hasFace && 'face', !voice?.name && 'voice']);
  if (missing.length === 0) return undefined;
  const voiceDone = `agents.list shows ${hasFace ? '' : 'my avatar as image, my look line and '}my voice.`;
  return {
    title: `Give yourself a ${missing.join(' and a ')}`,
    notes: `${followSkill}\nI have no ${missing.join(' and ')} of my own yet; this task is mine, the person is not asked.`,
    doneWhen: voice?.name ? portraitDone : voiceDone,
    createdBy: id,
    waitingOn: { on: 'outside', why: 'it starts in a few minutes, so my first chat is not held up', until },
  };
}
