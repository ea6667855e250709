import type { ComponentChildren } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { systemId } from '../../../../../common/ids.ts';
import { AgentAvatar } from '../../../controls/avatars/agent-avatar.tsx';
import { classes } from '../../../controls/classes.ts';
import { Card } from '../../../controls/layout/card.tsx';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { taskRecords } from '../../../data/tasks/task-store.ts';
import { pageNow } from '../../board/page-clock.ts';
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
  meta?: string;
  notice?: string;
  resting?: boolean;
  more?: ComponentChildren;
  children: ComponentChildren;
}

export function AskCard(props: AskCardProps) {
  const { from, question, context, since, openId, aboutId, meta = '', notice, resting, more, children } = props;
  return (
    <Card class={classes('ask-card', resting && 'resting')}>
      <header class="line">
        {from[0] && from[0] !== systemId && <AgentAvatar agentId={from[0]} size={20} />}
        <small class="grow">
          {whoAsks(from)}
          {aboutId && ' · '}
          {aboutId && (
            <button type="button" class="about touch-target" title="Open the task" onClick={() => openTask(aboutId)}>
              <span class="ellipsis">{taskRecords.get(aboutId)?.title || 'Its task'}</span>
            </button>
          )}
          {` · ${ageText(since, pageNow())}${meta}`}
        </small>
        {more}
      </header>
      <div>
        {openId ? (
          <button type="button" class="touch-target" title="Open the task" onClick={() => openTask(openId)}>
            <b>{question}</b>
          </button>
        ) : (
          <b>{question}</b>
        )}
        {context && <AskContext text={context} />}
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

function AskContext({ text }: { text: string }) {
  const box = useRef<HTMLElement>(null);
  const [unfolded, setUnfolded] = useState(false);
  const [overflows, setOverflows] = useState(false);
  useEffect(() => {
    if (box.current && !unfolded) setOverflows(box.current.scrollHeight > box.current.clientHeight + 2);
  }, [text]);
  return (
    <>
      <small ref={box} class={classes('context', !unfolded && 'folded')}>
        <InlineMarkdown text={text} />
      </small>
      {overflows && (
        <button type="button" class="link touch-target" aria-expanded={unfolded} onClick={() => setUnfolded(!unfolded)}>
          <small class="link">{unfolded ? 'Show less' : 'Show all'}</small>
        </button>
      )}
    </>
  );
}
