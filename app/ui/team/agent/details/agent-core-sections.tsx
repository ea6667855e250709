import type { Agent } from '../../../../../common/records/agent.ts';
import { Button } from '../../../controls/button.tsx';
import { EmptyState, Loading } from '../../../controls/empty-state.tsx';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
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
import { AgentHumanText } from './agent-human-text.tsx';

const files = [
  { name: 'SYSTEM.md', hint: 'Its instructions', create: true },
  { name: 'HUMAN.md', hint: 'Your own lines to it, near the end of its instructions', create: true },
  { name: 'last-prompt.md', hint: 'The whole system prompt the app sent on its last turn', create: false },
];

/** What lies in the agent's folder: the person's lines, its files and its skills. */
export function AgentCoreSections({ agent }: { agent: Agent }) {
  const agentId = agent.id;
  const {
    data: core,
    loading,
    setData,
  } = useAgentRead(agentId, async () =>
    mayCall(agent, 'agents.core') ? rpc.call('agents.core', { agentId }) : undefined,
  );
  const latestCore = useLatest(core);
  const { human, folder, mainSkills = [] } = core ?? {};
  const otherSkills = agent.skills.filter((name) => !mainSkills.some((skill) => skill.name === name));
  if (!core && loading) return <Loading />;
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
