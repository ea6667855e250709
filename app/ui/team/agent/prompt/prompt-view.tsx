import { useState } from 'preact/hooks';
import type { Agent } from '../../../../../common/records/agent.ts';
import type { TextEntry } from '../../../../../common/records/text-entry.ts';
import { Button } from '../../../controls/button.tsx';
import { EmptyState } from '../../../controls/empty-state.tsx';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { Icon } from '../../../controls/icon.tsx';
import { Group, SettingsGroup } from '../../../controls/layout/group.tsx';
import { Facts } from '../../../controls/layout/table.tsx';
import { Spinner } from '../../../controls/spinner.tsx';
import { goTo } from '../../../foundation/routes/router.ts';
import { backButton } from '../../../frame/header/cells.ts';
import { AgentColumn, AgentFrame } from '../agent-frame.tsx';
import { useAgentPrompt } from '../use-agent-read.ts';
import { PromptBlock } from './prompt-block.tsx';
import './prompt-view.css';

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
