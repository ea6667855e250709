import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { shownPath } from '../../tools/files/workspace-paths.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { worktreeToMerge } from '../git/worktrees/merge-checks.ts';
import { splitWorktrees } from '../git/worktrees/split-worktrees.ts';
import { changesText, worktreeRecord } from '../git/worktrees/worktree-record.ts';
import { splitLimits } from '../split-limits.ts';
import { findGroup } from './find-group.ts';
import { words } from './part-spec-fields.ts';

const pathsShown = 10;

interface MergeArgs {
  groupId: string;
  idx: number;
  action: 'merge' | 'discard';
}

export const splitMergeTool = defineTool({
  name: 'agents.split_merge',
  description:
    'Merges or discards the branch of a split part that worked in its own worktree. It merges into my committed branch.',
  fields: {
    groupId: words(64),
    idx: is.integer(1, splitLimits.partsPerCall),
    action: is.oneOf(['merge', 'discard']).about("merge into my folder's branch, or discard branch and folder."),
  },
  category: 'write_local',
  needs: {},
  describe(args, context) {
    const { part, record } = branchToMerge(args, context);
    const named = `part #${part.idx} "${brief(part.title, 60)}" (${record.branch}, ${changesText(record.stat)})`;
    if (args.action === 'discard') {
      const summary = `Discard ${named}: delete its branch and folder`;
      return { summary, resource: record.rel, reversible: false, external: false };
    }
    const folder = shownPath(context, record.split.into);
    return reversibleEffect(`Merge ${named} into ${record.base} in ${folder}`, folder);
  },
  async run(args, context) {
    const { services, agent } = context;
    const { part, record } = branchToMerge(args, context);
    const { branch, base } = record;
    const result = await splitWorktrees.merge(services, part, args.action, agent.id);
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
    if (result.outcome === 'discarded') return `Discarded ${named}: ${branch} and its folder are deleted.`;
    const sha = worktreeRecord(services, part.id)?.merge?.sha?.slice(0, 7);
    return `Merged ${branch} (${named}) into ${base}${sha ? ` (commit ${sha})` : ''}.`;
  },
});

function branchToMerge({ groupId, idx, action }: MergeArgs, { services, agent, split }: ToolContext) {
  if (split) {
    const text = "My origin merges or discards the parts' branches once the group has ended.";
    throw new OstrelError('forbidden', text);
  }
  const group = findGroup({ services, agent }, groupId);
  if (!group) throw new OstrelError('not_found', `I have no split group ${groupId}.`);
  const part = group.splits.find((one) => one.idx === idx);
  if (!part) throw new OstrelError('not_found', `Split group ${groupId} has no part #${idx}.`);
  return { part, record: worktreeToMerge(services, part, action) };
}
