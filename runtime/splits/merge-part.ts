import { errorData } from '../../common/error-data.ts';
import { OstrelError } from '../../common/errors.ts';
import { asObject, asText } from '../../common/json.ts';
import { brief } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';
import { remoteFailure } from '../tools/remote/call-on-other-pc.ts';
import { errorResult, type ToolCallResult, textResult, toToolResult } from '../tools/tool-result.ts';
import { worktreeToMerge } from './git/worktrees/merge-checks.ts';
import { splitWorktrees } from './git/worktrees/split-worktrees.ts';
import { changesText, worktreeRecord } from './git/worktrees/worktree-record.ts';

const pathsShown = 10;

export interface PartToMerge {
  groupId: string;
  idx: number;
  action: 'merge' | 'discard';
}

/** Parts stay on the PC on which their agent split its work. */
export function isSplitHere({ splits }: Services, agentId: string, groupId: string): boolean {
  return splits.list({ groupId, agentId }).length > 0;
}

export function branchToMerge(services: Services, agentId: string, { groupId, idx, action }: PartToMerge) {
  const [group] = services.splits.list({ groupId, agentId });
  if (!group) throw new OstrelError('not_found', `I have no split group ${groupId}.`);
  const part = group.splits.find((one) => one.idx === idx);
  if (!part) throw new OstrelError('not_found', `Split group ${groupId} has no part #${idx}.`);
  return { part, record: worktreeToMerge(services, part, action) };
}

export async function mergePart(services: Services, agentId: string, wanted: PartToMerge): Promise<ToolCallResult> {
  const { part, record } = branchToMerge(services, agentId, wanted);
  const { branch, base } = record;
  const result = await splitWorktrees.merge(services, part, wanted.action, agentId);
  const stat = part.branch?.stat ?? changesText(record.stat);
  services.splits.markBranch(part.id, { name: branch, stat, merged: result.outcome });
  const named = `part #${part.idx}`;
  if ('conflicts' in result) {
    const { conflicts } = result;
    const more = conflicts.length > pathsShown ? ` +${conflicts.length - pathsShown} more` : '';
    const paths = conflicts.slice(0, pathsShown).join(', ') + more;
    return errorResult(
      `Can't merge ${named} automatically: conflicts in ${paths}. My folder is unchanged. I merge ${branch} myself there (git merge ${branch}), resolve and commit – or discard the part.`,
    );
  }
  if (result.outcome === 'discarded') return textResult(`Discarded ${named}: ${branch} and its folder are deleted.`);
  const sha = worktreeRecord(services, part.id)?.merge?.sha?.slice(0, 7);
  return textResult(`Merged ${branch} (${named}) into ${base}${sha ? ` (commit ${sha})` : ''}.`);
}

/** The agent has moved since it split its work: the person's PC that holds the part merges it there. */
export async function mergeOnItsPc(services: Services, agentId: string, wanted: PartToMerge): Promise<ToolCallResult> {
  const { pcs, devices } = services;
  const away: string[] = [];
  for (const { id, name } of pcs.own()) {
    try {
      if (!devices.isOnline(id)) throw new OstrelError('unavailable', 'off');
      const { result } = asObject(await devices.call(id, 'splits.merge', { agentId, ...wanted }));
      if (result) return toToolResult(result);
    } catch (error) {
      // Late, it may have merged it all the same.
      if (errorData(error).code === 'timeout') return remoteFailure(error);
      away.push(name);
    }
  }
  const text = `I have no split group ${wanted.groupId}.`;
  return errorResult(away.length > 0 ? `${text} It may be on ${away.join(', ')}, which does not answer now.` : text);
}

/** For an agent that works on the PC that asks. Gives nothing where its parts are not. */
export async function mergeForPeer(
  services: Services,
  params: unknown,
  caller: string,
): Promise<{ result?: ToolCallResult }> {
  const { agentId: given, groupId: group, idx, action: wanted } = asObject(params);
  const [agentId, groupId] = [asText(given), asText(group)];
  if (services.pcs.agentElsewhere(agentId) !== caller)
    throw new OstrelError('forbidden', `${brief(agentId, 60)} does not work on that PC.`);
  if (!isSplitHere(services, agentId, groupId)) return {};
  const part = { groupId, idx: Number(idx), action: wanted === 'discard' ? 'discard' : 'merge' } as const;
  const result = await mergePart(services, agentId, part).catch((error: unknown) => {
    if (error instanceof OstrelError) return errorResult(error.message);
    throw error;
  });
  return { result };
}
