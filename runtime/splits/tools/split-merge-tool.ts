import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { shownPath } from '../../tools/files/workspace-paths.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { colleaguesNow } from '../../visibility/turn-now.ts';
import { changesText } from '../git/worktrees/worktree-record.ts';
import { branchToMerge, isSplitHere, mergeOnItsPc, mergePart } from '../merge-part.ts';
import { splitLimits } from '../split-limits.ts';
import { findGroup } from './find-group.ts';
import { words } from './part-spec-fields.ts';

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
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: 'nobody',
  describe(args, context) {
    const { services, agent } = context;
    const { action, idx, groupId } = args;
    refuseClosed(context, args.groupId);
    if (!isSplitHere(services, agent.id, groupId) && services.pcs.own().length > 0) {
      const summary = `${action === 'merge' ? 'Merge' : 'Discard'} part #${idx} of ${groupId} on the PC that holds it`;
      return { summary, reversible: action === 'merge', external: false };
    }
    const { part, record } = branchToMerge(services, agent.id, args);
    const named = `part #${part.idx} "${brief(part.title, 60)}" (${record.branch}, ${changesText(record.stat)})`;
    if (action === 'discard') {
      const summary = `Discard ${named}: delete its branch and folder`;
      return { summary, resource: record.rel, reversible: false, external: false };
    }
    const folder = shownPath(context, record.split.into);
    return reversibleEffect(`Merge ${named} into ${record.base} in ${folder}`, folder);
  },
  run(args, context) {
    const { services, agent } = context;
    refuseClosed(context, args.groupId);
    const merge = isSplitHere(services, agent.id, args.groupId) ? mergePart : mergeOnItsPc;
    return merge(services, agent.id, args);
  },
});

/** Parts on another PC are the owner's matter: what is known there of whom they are for doesn't come along. */
function refuseClosed({ services, agent, split }: ToolContext, groupId: string): void {
  if (split) {
    const text = "My origin merges or discards the parts' branches once the group has ended.";
    throw new OstrelError('forbidden', text);
  }
  const isOpen = isSplitHere(services, agent.id, groupId)
    ? findGroup({ services, agent }, groupId) !== undefined
    : colleaguesNow().length === 0;
  if (!isOpen) throw new OstrelError('not_found', `I have no split group ${groupId}.`);
}
