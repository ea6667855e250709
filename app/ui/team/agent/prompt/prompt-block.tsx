import type { Agent } from '../../../../../common/records/agent.ts';
import type { TextEntry } from '../../../../../common/records/text-entry.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { Tag } from '../../../controls/tag.tsx';
import { mayCall } from '../../../data/may-change.ts';
import { allAgentsById } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { goTo } from '../../../foundation/routes/router.ts';
import { standardSource } from './standard-source.ts';
import { TextEditor } from './text-editor.tsx';

interface PromptBlockProps {
  agent: Agent;
  block: TextEntry;
  /** Without a block the save failed, perhaps since the text is another one by now. */
  onSaved(block?: TextEntry): void;
}

export function PromptBlock({ agent: { id: agentId, name }, block, onSaved }: PromptBlockProps) {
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
