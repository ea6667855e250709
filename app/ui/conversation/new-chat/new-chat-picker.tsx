import { useEffect, useRef, useState } from 'preact/hooks';
import { maxChatTitle } from '../../../../common/written-limits.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Button } from '../../controls/button.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { SearchField } from '../../controls/fields/search-field.tsx';
import { TextField } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../controls/icon.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { ListRow } from '../../controls/layout/list-row.tsx';
import { moveMenuFocus } from '../../controls/menus/menu.tsx';
import { authorName } from '../../data/organisation.ts';
import { newChatRequest } from '../../foundation/page-signals.ts';
import { chatCandidates } from './chat-candidates.ts';
import { createChat, newChatSpec } from './create-chat.ts';
import './new-chat-picker.css';

export function NewChatPicker() {
  const [query, setQuery] = useState('');
  const [topic, setTopic] = useState('');
  const [picked, setPicked] = useState(newChatRequest.value?.agentIds ?? []);
  const [busy, run] = useBusyAction();
  const candidates = chatCandidates(query);
  const everybody = chatCandidates('');
  // Somebody may have been archived since.
  const chosen = picked.filter((id) => everybody.some((one) => one.id === id));
  const searchLabel = everybody.every(({ isAgent }) => isAgent) ? 'Search agents' : 'Search agents and people';
  const close = () => (newChatRequest.value = null);
  const toggle = (id: string) =>
    setPicked(chosen.includes(id) ? chosen.filter((other) => other !== id) : [...chosen, id]);
  const isReady = chosen.length > 0 && topic.length <= maxChatTitle;
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => content.current?.querySelector('input')?.focus(), []);

  async function start(): Promise<void> {
    if (isReady && (await run(() => createChat(newChatSpec(chosen, topic))))) close();
  }

  /** Enter takes the first hit; with nothing typed it starts the chat. */
  function onSearchKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter') return;
    if (!query.trim()) {
      start();
      return;
    }
    if (!candidates[0]) return;
    toggle(candidates[0].id);
    setQuery('');
  }

  return (
    <Dialog open title="New chat" width={440} class="new-chat" onClose={close}>
      <div ref={content} class="stack">
        <SearchField
          label={searchLabel}
          placeholder={searchLabel}
          query={query}
          onQuery={setQuery}
          onKeyDown={onSearchKey}
        />
        <fieldset aria-label="Members" onKeyDown={moveMenuFocus}>
          {candidates.map(({ id, name, line }) => (
            <div key={id}>
              <ListRow
                class="menu-item"
                lead={<AgentAvatar agentId={id} size={30} />}
                label={name}
                hint={line}
                aria-pressed={chosen.includes(id)}
                onClick={() => toggle(id)}
              >
                {chosen.includes(id) && <Icon name="check" />}
              </ListRow>
            </div>
          ))}
          {candidates.length === 0 && <EmptyState>No one found</EmptyState>}
        </fieldset>
        <TextField
          label="Topic (optional)"
          maxChars={maxChatTitle}
          value={topic}
          onChange={setTopic}
          onKeyDown={(event) => event.key === 'Enter' && start()}
        />
      </div>
      <DialogActions tone="default" message={chosen.map(authorName).join(', ')}>
        <Button large onClick={close}>
          Cancel
        </Button>
        <Button large variant="primary" disabled={!isReady} busy={busy} onClick={start}>
          Start chat
        </Button>
      </DialogActions>
    </Dialog>
  );
}
