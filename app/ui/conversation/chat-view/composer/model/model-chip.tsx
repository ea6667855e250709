import { Chip } from '../../../../controls/chip.tsx';
import { usePopover } from '../../../../controls/layers/use-popover.ts';
import { lazyView } from '../../../../controls/lazy.tsx';
import { effortLabel } from '../../../../controls/value-texts.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { useOtherPlace } from '../../../../data/company-pcs.ts';
import { modelName } from '../../../../data/models.ts';
import { allAgentsById } from '../../../../data/organisation.ts';
import { isAllowed } from '../../../../foundation/link/session.ts';
import { chatModelOf } from './chat-model.ts';

const LazyModelMenu = lazyView(async () => (await import('./model-menu.tsx')).ModelMenu);

interface ModelChipProps {
  chat: Chat;
  agentId: string;
  returnFocusTo?: HTMLElement | null;
}

/** The model that the person suggests to the agent with the next line. */
export function ModelChip({ chat, agentId, returnFocusTo }: ModelChipProps) {
  const { button, popover } = usePopover('dialog');
  const chosen = chatModelOf(chat.settings, agentId);
  const effort = chat.settings.efforts?.[agentId];
  const label = `${chosen ? modelName(chosen) : 'Auto'}${effort ? ` ${effortLabel(effort)}` : ''}`;
  // How an agent of the company thinks is chosen there.
  const isChosenThere = useOtherPlace(allAgentsById.value.get(agentId) ?? {})?.company === true;
  // The choice is the person's own in any chat; `mayCall` would bring its tables into the first screen's script.
  if (!isAllowed('chats.update') || isChosenThere) return <span class="model-chip ellipsis">{label}</span>;
  return (
    <>
      <Chip caret class="model-chip" title="Model" {...button}>
        {label}
      </Chip>
      {popover.open && <LazyModelMenu chat={chat} agentId={agentId} returnFocusTo={returnFocusTo} {...popover} />}
    </>
  );
}
