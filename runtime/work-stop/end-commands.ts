import { guardedAsync } from '../../machine/log/log.ts';
import { otVariables } from '../ot/variables.ts';
import type { Services } from '../services.ts';

/** Ends the programs that agents left running, whoever of them started any: their turns have ended before. */
export async function endCommands({
  engines,
  supervisor,
  turns,
  log,
  paths,
}: Pick<Services, 'log' | 'paths' | 'supervisor' | 'engines' | 'turns'>): Promise<void> {
  const ended = (ending: () => unknown) =>
    guardedAsync(log, 'agent work stop: background commands not ended', async () => ending());
  const marks = [`${otVariables.data}=${paths.data}\0`, `${otVariables.agent}=`] as const;
  await Promise.all([
    // Before all else: whatever ends by itself wakes its agent.
    ended(() => turns.left.stopAll()),
    ...engines.all().map((engine) => ended(() => engine.stopBackground?.())),
    ended(() => supervisor.endBackground(marks)),
  ]);
}
