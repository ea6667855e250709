import { useEffect, useState } from 'preact/hooks';
import type { SkillInfo } from '../../../../common/records/skill.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { Group } from '../../controls/layout/group.tsx';
import { together } from '../../controls/listen.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { joinPcPath } from '../../data/files/join-pc-path.ts';
import { onFileSaved } from '../../data/files/saved-files.ts';
import { activeAgentList, authorName } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { openFileTab } from '../../pane/contents/open-tabs.ts';
import { pathMenu } from '../../pane/contents/path-menu.ts';
import { skillLabel } from '../../team/skill-label.ts';
import { openPcPath } from '../about/open-pc-path.ts';
import { ListState } from '../list-state.tsx';
import { FileRow, OpenFolderButton } from './file-row.tsx';
import { NewSkillButton } from './new-skill.tsx';
import { SkillViewer } from './skill-viewer.tsx';

const sources = ['user', 'agent', 'builtin'];

export function SkillsSection({ readable }: { readable: boolean }) {
  const viewOnly = !readable && canCall('skills.open');
  const every = readable || viewOnly;
  const { data = [], error, loading, reload } = useLoad(() => rpc.call('skills.list', { every }), [every]);
  useEffect(() => together(rpc.on('skills.changed', reload), rpc.onOpen(reload), onFileSaved(reload)), []);
  const [viewed, setViewed] = useState<SkillInfo>();
  const skills = data.toSorted(
    (a, b) => sources.indexOf(a.source) - sources.indexOf(b.source) || a.name.localeCompare(b.name),
  );

  async function remove({ name }: SkillInfo): Promise<void> {
    const question = {
      title: `Delete ${skillLabel(name)}?`,
      body: 'Its folder is deleted.',
      confirmLabel: 'Delete',
      danger: true,
    };
    if (!(await confirmDialog(question))) return;
    await runOrNotify(() => rpc.call('skills.delete', { name }), 'Could not delete');
    await reload();
  }

  function row(skill: SkillInfo) {
    const file = joinPcPath(skill.path, 'SKILL.md');
    const menu = () => [
      ...pathMenu({ path: file }),
      sectionOf([{ label: 'Open folder', onSelect: () => openPcPath(skill.path) }]),
      sectionOf([
        canCall('skills.delete') &&
          isDeletable(skill, skills) && { label: 'Delete', danger: true, onSelect: () => remove(skill) },
      ]),
    ];
    return (
      <FileRow
        key={skill.id}
        label={skillLabel(skill.name)}
        hint={presentTexts([skillOwner(skill), skill.always && 'always', description(skill)]).join(' · ')}
        path={file}
        onOpen={every && (() => (readable ? openFileTab({ path: file }) : setViewed(skill)))}
        menu={readable && menu}
      />
    );
  }

  const actions = (
    <>
      {canCall('skills.save') && <NewSkillButton onCreated={reload} />}
      {readable && <OpenFolderButton entry="skills" base="workspace" />}
    </>
  );
  return (
    <>
      <Group
        id="settings-skills"
        title="Skills"
        hint={skills.length > 0 && countOf(skills.length, 'skill')}
        actions={actions}
      >
        <ListState loading={loading} error={error} />
        <div class="file-rows">{skills.map(row)}</div>
      </Group>
      {viewed && <SkillViewer skill={viewed} onClose={() => setViewed(undefined)} />}
    </>
  );
}

/** The runtime deletes by name, and a coding CLI's own skills are not ours to delete. */
function isDeletable({ source, path, name }: SkillInfo, all: readonly SkillInfo[]): boolean {
  const foreign = /[\\/]\.(claude|codex)[\\/]skills[\\/]/.test(path);
  return source !== 'builtin' && !foreign && all.filter((other) => other.name === name).length === 1;
}

function skillOwner({ source, ownerAgentId }: SkillInfo): string {
  if (source === 'builtin') return 'Built-in';
  if (source === 'user' || !ownerAgentId) return 'Shared';
  const manages = activeAgentList.value.some(({ managerId }) => managerId === ownerAgentId);
  return `${manages ? 'Manager' : 'Own'} · ${authorName(ownerAgentId)}`;
}

/** The person's own skills, and those of agents, keep their authors' words. */
function description({ source, description: text }: SkillInfo): string {
  return source === 'builtin' ? pcText(text) : text;
}
