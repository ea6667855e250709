import './prompt-view.css';
import { useState } from 'preact/hooks';
import type { Agent } from '../../../../../common/records/agent.ts';
import type { TextEntry } from '../../../../../common/records/text-entry.ts';
import { Button } from '../../../controls/button.tsx';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { Icon } from '../../../controls/icon.tsx';
import { Group, SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { Facts } from '../../../controls/layout/table.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { Spinner } from '../../../controls/spinner.tsx';
import { Tag } from '../../../controls/tag.tsx';
import { mayCall } from '../../../data/may-change.ts';
import { allAgentsById } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { backButton } from '../../../frame/header/cells.ts';
import { AgentColumn, AgentFrame } from '../agent-frame.tsx';
import { useAgentPrompt } from '../use-agent-read.ts';
import { standardSource } from './standard-source.ts';
import { TextEditor } from './text-editor.tsx';

export function PromptView({ agentId }: { agentId: string }) {
  const back = () => goTo.agent(agentId);
  return (
    <AgentFrame agentId={agentId} lead={backButton(back)} title={(name) => `System prompt – ${name}`}>
      {(agent) => (
        <AgentColumn agent={agent} class="prompt-view">
          <Button variant="ghost" class="back" onClick={back}>
            <span class="ellipsis">← Back to {agent.name}</span>
          </Button>
          <PromptSections agent={agent} />
        </AgentColumn>
      )}
    </AgentFrame>
  );
}

function PromptSections({ agent }: { agent: Agent }) {
  const { data, error, reload, setData } = useAgentPrompt(agent.id);
  const latest = useLatest(data);
  if (!data) return error ? <EmptyState>{error}</EmptyState> : <Spinner />;
  const values = Object.entries(data.values).filter(([, value]) => value);

  function takeBlock(saved?: TextEntry): void {
    const view = latest.current;
    if (view && saved)
      setData({ ...view, blocks: view.blocks.map((block) => (block.id === saved.id ? saved : block)) });
    void reload();
  }

  return (
    <>
      <SettingsGroup label="What it reads" title={`What ${agent.name} reads`}>
        {data.parts.map(({ name, title, text }, index) => (
          <PromptPart key={name} title={title} text={text} startsOpen={index === 0} />
        ))}
      </SettingsGroup>
      <SettingsGroup label="Texts you can change" title={`Texts you can change for ${agent.name}`}>
        {data.blocks.map((block) => (
          <PromptBlock key={block.id} agent={agent} block={block} onSaved={takeBlock} />
        ))}
      </SettingsGroup>
      {values.length > 0 && (
        <Group label="Placeholders" title="Placeholders">
          <Facts facts={values.map(([name, value]) => [`{{${name}}}`, value])} />
        </Group>
      )}
    </>
  );
}

function PromptPart({ title, text, startsOpen }: { title: string; text: string; startsOpen: boolean }) {
  const [open, setOpen] = useState(startsOpen);
  return (
    <div class="prompt-part">
      <button type="button" class="line" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Icon name={open ? 'caret-down' : 'caret-right'} size={12} />
        <span class="ellipsis">{title}</span>
      </button>
      {open && <pre>{text}</pre>}
    </div>
  );
}

interface PromptBlockProps {
  agent: Agent;
  block: TextEntry;
  /** Without a block the save failed, perhaps since the text is another one by now. */
  onSaved(block?: TextEntry): void;
}

function PromptBlock({ agent: { id: agentId, name }, block, onSaved }: PromptBlockProps) {
  const { id, level, levels } = block;
  const title = pcText(block.title);
  const badges = { standard: 'Tamsel standard', company: 'Company', agent: `Only ${name}` };
  const mayGoBack = level === 'agent' && id !== 'system' && id !== 'human';

  async function save(text: string | null, over?: string): Promise<boolean> {
    const call = { agentId, id, text, over };
    const saved = await runOrNotify(() => rpc.call('agents.setText', call), 'Could not save the text');
    onSaved(saved);
    return saved !== undefined;
  }

  return (
    <SettingsRow
      label={title}
      tags={<Tag tone={level === 'agent' ? 'info' : 'default'}>{id === 'human' ? 'From you' : badges[level]}</Tag>}
      hint={standardSource(block)}
      stack
    >
      <TextEditor
        id={`${agentId}:${id}`}
        text={block.text}
        editable={levels.includes('agent') && mayCall(allAgentsById.value.get(agentId) ?? {}, 'agents.setText')}
        rows={id === 'how' ? 14 : 6}
        label={title}
        saveLabel={`Save for ${name}`}
        backLabel={mayGoBack ? "Back to the company's text" : undefined}
        onSave={save}
      />
      {!levels.includes('agent') && <TeamWideNote security={id.startsWith('security/')} />}
    </SettingsRow>
  );
}

function TeamWideNote({ security }: { security: boolean }) {
  return (
    <small>
      Changed for the whole team in{' '}
      <button type="button" class="link" onClick={() => goTo.settings(security ? 'security' : 'ai')}>
        Settings › {security ? 'Security' : 'AI'}
      </button>
    </small>
  );
}
