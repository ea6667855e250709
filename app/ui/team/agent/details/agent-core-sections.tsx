import { useEffect, useRef } from 'preact/hooks';
import type { Agent } from '../../../../../common/records/agent.ts';
import { humanTextMax } from '../../../../../common/records/agent-folder-info.ts';
import { Button } from '../../../controls/button.tsx';
import { EmptyState, Loading } from '../../../controls/empty-state.tsx';
import { TextAreaInput } from '../../../controls/fields/text-field.tsx';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { keepsBothText, useTypedText } from '../../../controls/hooks/use-typed-text.ts';
import { Group, SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { joinPcPath } from '../../../data/files/join-pc-path.ts';
import { mayCall } from '../../../data/may-change.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { openFileTab } from '../../../pane/contents/open-tabs.ts';
import { pathMenu } from '../../../pane/contents/path-menu.ts';
import { skillLabel } from '../../skill-label.ts';
import { useAgentRead } from '../use-agent-read.ts';

const files = [
  { name: 'SYSTEM.md', hint: 'Its instructions', create: true },
  { name: 'HUMAN.md', hint: 'Your own lines to it, near the end of its instructions', create: true },
  { name: 'last-prompt.md', hint: 'The whole system prompt the app sent on its last turn', create: false },
];

const note =
  'Near the end of its instructions, after your lines for every agent (Settings › AI). Updates never change it.';

/** What lies in the agent's folder: the person's lines, its files and its skills. */
export function AgentCoreSections({ agent }: { agent: Agent }) {
  const agentId = agent.id;
  const {
    data: core,
    loading,
    error,
    setData,
  } = useAgentRead(agentId, async () =>
    mayCall(agent, 'agents.core') ? rpc.call('agents.core', { agentId }) : undefined,
  );
  const latestCore = useLatest(core);
  const { human, folder, mainSkills = [] } = core ?? {};
  const otherSkills = agent.skills.filter((name) => !mainSkills.some((skill) => skill.name === name));
  if (!core && loading) return <Loading />;
  if (!core && error) return <EmptyState>Its files and skills could not be read.</EmptyState>;
  if (!core && otherSkills.length === 0) return null;
  return (
    <>
      {human !== undefined && (
        <AgentHumanText
          agentId={agentId}
          text={human}
          readOnly={agent.archivedAt !== undefined || !mayCall(agent, 'agents.setHuman')}
          onSaved={(saved) => setData(latestCore.current && { ...latestCore.current, human: saved })}
        />
      )}
      {folder && canCall('files.readPath') && (
        <SettingsGroup label="Files" title="Files">
          {files.map((file) => (
            <AgentFileRow key={file.name} folder={folder} {...file} />
          ))}
        </SettingsGroup>
      )}
      <SettingsGroup label="Skills" title="Skills" actions={isPcWindow && folder && <OpenFolder path={folder} />}>
        {mainSkills.length + otherSkills.length === 0 && <EmptyState>No skills yet</EmptyState>}
        {mainSkills.map(({ name, description }) => (
          <SettingsRow key={name} label={skillLabel(name)} hint={description} />
        ))}
        {otherSkills.map((name) => (
          <SettingsRow key={name} label={skillLabel(name)} />
        ))}
      </SettingsGroup>
    </>
  );
}

function AgentFileRow({ folder, name, hint, create }: { folder: string } & (typeof files)[number]) {
  const path = joinPcPath(folder, name);
  return (
    <SettingsRow label={name} hint={hint} menu={() => pathMenu({ path })}>
      <Button aria-label={`Open ${name}`} onClick={() => openFileTab({ path }, { create })}>
        Open
      </Button>
    </SettingsRow>
  );
}

function OpenFolder({ path }: { path: string }) {
  const open = () => runOrNotify(() => rpc.call('files.openPath', { path }), 'Could not open the folder');
  return (
    <Button variant="ghost" onClick={open}>
      Open folder
    </Button>
  );
}

interface AgentHumanTextProps {
  agentId: string;
  text: string;
  readOnly: boolean;
  onSaved(text: string): void;
}

/** Saved when the person leaves the field, or the page. */
function AgentHumanText({ agentId, text, readOnly, onSaved }: AgentHumanTextProps) {
  const field = useTypedText(`from-you:${agentId}`, text);
  const sending = useRef<string | undefined>(undefined);

  async function save(): Promise<void> {
    const { value, base } = field;
    if (readOnly || value === sending.current || value.length > humanTextMax) return;
    if (value.trim() === text.trim()) return field.discard();
    sending.current = value;
    const saved = await runOrNotify(
      () => rpc.call('agents.setHuman', { agentId, text: value, over: base }),
      'Could not save the text',
    );
    sending.current = undefined;
    if (!saved) return;
    onSaved(saved.human);
    field.settle(value, saved.human);
  }

  const latestSave = useLatest(save);
  useEffect(() => () => void latestSave.current(), []);

  return (
    <Group label="From you" title="From you">
      <TextAreaInput
        aria-label="From you"
        rows={4}
        maxChars={humanTextMax}
        placeholder="What this agent should always know from you"
        readOnly={readOnly}
        value={field.value}
        onChange={field.type}
        onBlur={save}
      />
      {field.overtaken && (
        <small role="status" class="toned tone-warn">
          {keepsBothText}
        </small>
      )}
      <small>{note}</small>
    </Group>
  );
}
