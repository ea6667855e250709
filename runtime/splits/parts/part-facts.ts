import { eachField } from '../../../common/columns.ts';
import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import type { SplitFacts } from '../../../common/records/split-facts.ts';
import type { Services } from '../../services.ts';
import { threadOfTurn } from '../../visibility/colleague-turn.ts';
import { fullOrigin } from '../full-origin.ts';

export function factsOf(services: Services, group: SplitGroup, part: SplitPart, folder?: string): SplitFacts {
  const { id, groupId, idx, of, title, context, model, effort, temperature, chat, pick } = part;
  return eachField({
    splitId: id,
    groupId,
    idx,
    of,
    title,
    context,
    model,
    effort,
    temperature,
    chat,
    pick,
    parentRunId: group.parentRunId,
    parentThread: threadOfTurn(services, { runId: group.parentRunId }),
    parentConversationId: group.conversationId,
    parentTaskId: group.taskId,
    parentSession: group.parentSession,
    origin: fullOrigin(services, group),
    modeKey: group.modeKey,
    cwd: folder ?? group.cwd,
    worktree: folder !== undefined,
  });
}
