import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { Agent } from '../../../../common/records/agent.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { Button } from '../../controls/button.tsx';
import { EmptyState, Loading } from '../../controls/empty-state.tsx';
import { Group } from '../../controls/layout/group.tsx';
import { MarkdownView } from '../../controls/markdown/markdown-view.tsx';
import { spaceList } from '../../data/lists.ts';
import { AgentStatusAvatar } from '../agent-status-avatar.tsx';
import { AiTag } from '../ai-tag.tsx';
import { Identity } from '../identity.tsx';
import { AgentFacts } from './agent-facts.tsx';
import { AgentStatusLine } from './agent-status-line.tsx';
import { AgentEditor } from './editor/agent-editor.tsx';
import { editorForm } from './editor/agent-patch.ts';
import { openForms } from './editor/open-forms.ts';
import './agent-profile.css';
import { useEffect } from 'preact/hooks';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { together } from '../../controls/listen.ts';
import { mayCall } from '../../data/may-change.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

export function AgentProfile({ agent, readOnly }: { agent: Agent; readOnly?: boolean }) {
  const instructions = useAgentInstructions(agent.id);
  const edited = openForms.get(agent.id);
  const editing = edited !== undefined;
  const section = useRef<HTMLElement>(null);
  const text = instructions.data;
  const space = spaceList.use().find(({ id }) => id === agent.spaceId);

  // The form takes the focus with it when it goes.
  useLayoutEffect(() => {
    if (editing)
      return () => queueMicrotask(() => section.current?.querySelector<HTMLElement>('.identity > .button')?.focus());
    return undefined;
  }, [editing]);

  function edit(): void {
    const opened = editorForm(agent, text ?? '');
    openForms.set(agent.id, { opened, form: opened });
  }

  function endEditing(saved?: string): void {
    if (saved !== undefined) instructions.setData(saved);
    openForms.delete(agent.id);
  }

  return (
    <>
      <section class="group" aria-label="Identity" ref={section}>
        <Identity
          avatar={<AgentStatusAvatar agent={agent} size={64} />}
          name={agent.name}
          tag={<AiTag />}
          action={
            !readOnly &&
            !editing &&
            mayCall(agent, 'agents.update') && (
              <Button variant="ghost" disabled={text === undefined} onClick={edit}>
                Edit
              </Button>
            )
          }
        >
          <p class="muted">{presentTexts([agent.role, agent.team, space?.name]).join(' · ')}</p>
          <small>
            <AgentStatusLine agent={agent} />
          </small>
        </Identity>
        {edited && !readOnly && (
          <AgentEditor
            agent={agent}
            edited={edited}
            instructions={text}
            onFailed={instructions.reload}
            onDone={endEditing}
          />
        )}
        <AgentFacts agent={agent} readOnly={readOnly} />
      </section>
      {!editing && text && <Instructions text={text} />}
      {instructions.loading && text === undefined && <Loading />}
      {text === undefined && instructions.error && (
        <Group title="Instructions" actions={<Button onClick={instructions.reload}>Retry</Button>}>
          <EmptyState>The instructions could not be read.</EmptyState>
        </Group>
      )}
    </>
  );
}

const clipAbove = 280;

function Instructions({ text }: { text: string }) {
  const [whole, setWhole] = useState(false);
  const long = text.length > clipAbove;
  return (
    <Group title="Instructions">
      <div class="agent-instructions">
        <MarkdownView text={text} class={long && !whole ? 'clipped' : undefined} />
        {long && (
          <Button variant="ghost" aria-expanded={whole} onClick={() => setWhole(!whole)}>
            {whole ? 'Show less' : 'Show more'}
          </Button>
        )}
      </div>
    </Group>
  );
}

/** The text of the agent's SYSTEM.md, kept current; empty for somebody who may not read it. */
function useAgentInstructions(id: string) {
  const readable = canCall('agents.instructions');
  const text = useLoad(
    async () => (readable ? (await rpc.call('agents.instructions', { id })).text : ''),
    [id, readable],
  );
  useEffect(
    () =>
      together(
        rpc.on('agentCore.changed', ({ agentId }) => agentId === id && text.reload()),
        rpc.onOpen(text.reload),
      ),
    [id],
  );
  return text;
}
