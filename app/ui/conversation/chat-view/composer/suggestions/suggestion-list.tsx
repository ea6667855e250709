import { AgentAvatar } from '../../../../controls/avatars/agent-avatar.tsx';
import { classes } from '../../../../controls/classes.ts';
import { Icon } from '../../../../controls/icon.tsx';
import type { Suggestions } from './use-suggestions.ts';
import '../../../../controls/menus/menu-item.css';
import './suggestion-list.css';

/** The field keeps the focus: it points at the highlighted row. */
export function SuggestionList({ id, rows, active, setHighlight, pick }: Suggestions) {
  return (
    <div
      id={id}
      class="suggestion-list"
      role="listbox"
      aria-label="Suggestions"
      onMouseDown={(event) => event.preventDefault()}
    >
      {rows.map(({ label, hint, agentId }, index) => (
        <button
          key={agentId ?? label}
          id={`${id}-${index}`}
          type="button"
          role="option"
          class={classes('menu-item', index === active && 'active')}
          aria-selected={index === active}
          tabIndex={-1}
          onPointerMove={() => setHighlight(index)}
          onClick={() => pick(index)}
        >
          {agentId ? <AgentAvatar agentId={agentId} size={22} /> : <Icon name="lightning" size={16} />}
          <b class="ellipsis">{label}</b>
          <small class="ellipsis grow">{hint}</small>
        </button>
      ))}
    </div>
  );
}
