import { useLayoutEffect, useRef } from 'preact/hooks';
import type { SplitPartView } from '../../../../common/records/split.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { splitPartLabel } from '../../data/splits/split-part-label.ts';
import { splitDuration, splitProgressText } from '../../data/splits/split-texts.ts';
import { recentSplitGroups } from '../../data/splits/splits-cache.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { splitPartMenu } from '../../splits/split-menu.ts';
import { SplitStatusIcon } from '../../splits/split-status.tsx';
import { selectedSplitId } from '../team-selection.ts';
import './team-splits.css';

/** An agent's split work under its row, the newest at the bottom. */
export function TeamSplits({ agentId, depth }: { agentId: string; depth: number }) {
  const list = useRef<HTMLDivElement>(null);
  const active = selectedSplitId.value;
  useLayoutEffect(() => list.current?.scrollTo(0, list.current.scrollHeight), []);
  useLayoutEffect(() => list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' }), [active]);
  return (
    <div class="team-splits" ref={list} style={{ '--depth': depth }}>
      {recentSplitGroups(agentId)
        .toReversed()
        .map((group) => (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's controls.
          <div key={group.id} role="group" aria-label={`${group.goal} · ${splitProgressText(group)}`}>
            <small class="ellipsis" title={group.goal}>
              {group.goal}
            </small>
            {group.splits.map((part) => (
              <TeamSplitRow key={part.id} part={part} active={part.id === active} />
            ))}
          </div>
        ))}
    </div>
  );
}

function TeamSplitRow({ part, active }: { part: SplitPartView; active: boolean }) {
  return (
    <button
      type="button"
      class="touch-target"
      title={part.title}
      aria-current={active ? 'page' : undefined}
      onClick={() => goTo.split(part.agentId, part.id)}
      {...useContextMenu(() => splitPartMenu(part))}
    >
      <SplitStatusIcon status={part.status} />
      <span class="grow ellipsis">{splitPartLabel(part)}</span>
      <small>{splitDuration(part)}</small>
    </button>
  );
}
