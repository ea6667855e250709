import type { ComponentChildren } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { systemId } from '../../../../../common/ids.ts';
import { isRequest } from '../../../../../common/records/is-request.ts';
import { AgentAvatar } from '../../../controls/avatars/agent-avatar.tsx';
import { classes } from '../../../controls/classes.ts';
import { Card } from '../../../controls/layout/card.tsx';
import { MarkdownView } from '../../../controls/markdown/markdown-view.tsx';
import { softBreaks } from '../../../controls/soft-breaks.tsx';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { taskRecords } from '../../../data/tasks/task-store.ts';
import { pageNow } from '../../../foundation/minute-clock.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { openTask } from '../../open-task.ts';
import { ageText, whoAsks } from '../../task-texts.ts';
import './ask-card.css';

interface AskCardProps {
  from: readonly string[];
  question: string;
  context: string;
  since: number;
  /** The task that the question opens, and the one that it is about. */
  openId?: string;
  aboutId?: string;
  /** The chat where an agent waits for the answer. */
  chatId?: string;
  meta?: string;
  notice?: string;
  resting?: boolean;
  more?: ComponentChildren;
  children: ComponentChildren;
}

export function AskCard(props: AskCardProps) {
  const {
    from,
    question,
    context,
    since,
    openId,
    aboutId,
    chatId = '',
    meta = '',
    notice,
    resting,
    more,
    children,
  } = props;
  const chat = chatsById.get(chatId);
  const asked = openId ? taskRecords.get(openId) : undefined;
  return (
    <Card class={classes('ask-card', resting && 'resting')}>
      <header class="line">
        {from[0] && from[0] !== systemId && <AgentAvatar agentId={from[0]} size={20} />}
        <small class="grow">
          {whoAsks(from)}
          {aboutId && (
            <About title="Open the task" open={() => openTask(aboutId)}>
              {taskRecords.get(aboutId)?.title || 'Its task'}
            </About>
          )}
          {chat && (
            <About title="Open the chat" open={() => goTo.chat(chat.id)}>
              {chatTitle(chat)}
            </About>
          )}
          {` · ${ageText(since, pageNow())}${meta}`}
        </small>
        {more}
      </header>
      <div>
        {openId ? (
          <button type="button" class="touch-target" title="Open the task" onClick={() => openTask(openId)}>
            <b>{softBreaks(question)}</b>
          </button>
        ) : (
          <b>{softBreaks(question)}</b>
        )}
        {context && <AskContext text={context} whole={asked !== undefined && isRequest(asked)} />}
      </div>
      {notice && (
        <small role="status" class="toned tone-warn">
          {notice}
        </small>
      )}
      {children}
    </Card>
  );
}

function About({ title, open, children }: { title: string; open(): void; children: string }) {
  return (
    <>
      {' · '}
      <button type="button" class="about touch-target" title={title} onClick={open}>
        <span class="ellipsis">{children}</span>
      </button>
    </>
  );
}

/** `whole`: it says what a yes reaches, so no part of it is folded away. */
function AskContext({ text, whole }: { text: string; whole: boolean }) {
  const box = useRef<HTMLElement>(null);
  const [unfolded, setUnfolded] = useState(whole);
  const [overflows, setOverflows] = useState(false);
  // A pane beside the card makes it narrow while it stands there.
  useEffect(() => {
    const { current } = box;
    if (!current || unfolded) return;
    const sizes = new ResizeObserver(() => setOverflows(current.scrollHeight > current.clientHeight + 2));
    sizes.observe(current);
    return () => sizes.disconnect();
  }, [text, unfolded]);
  return (
    <>
      <small ref={box} class={classes('context', !unfolded && 'folded')}>
        <MarkdownView text={text} />
      </small>
      {overflows && (
        <button type="button" class="link touch-target" aria-expanded={unfolded} onClick={() => setUnfolded(!unfolded)}>
          <small class="link">{unfolded ? 'Show less' : 'Show all'}</small>
        </button>
      )}
    </>
  );
}
