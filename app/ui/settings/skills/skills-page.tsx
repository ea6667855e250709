import './skills-page.css';
import { useEffect, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { ListedMode } from '../../../../common/records/mode.ts';
import { type SkillInfo, skillSlug } from '../../../../common/records/skill.ts';
import { countOf, oneLine } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { maxSkillPurpose } from '../../../../common/written-limits.ts';
import { Button } from '../../controls/button.tsx';
import { TextArea, TextField } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useDraftText } from '../../controls/hooks/use-draft.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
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
import { MemoryOverview } from './memory/memory-overview.tsx';

const sources = ['user', 'agent', 'builtin'];

export function SkillsPage() {
  const readable = canCall('files.readPath');
  const { data, loading, error } = useLoad(async () => (readable ? rpc.call('system.root') : undefined), [readable]);
  const root = data?.path;
  return (
    <>
      {readable && (
        <Group
          id="settings-memory"
          title="Memory"
          hint="What the company, its branches and each agent know, one Markdown file per entry"
          actions={<OpenFolderButton entry="memory" />}
        >
          {root ? <MemoryOverview root={root} /> : <ListState loading={loading} error={error} />}
        </Group>
      )}
      <SkillsSection readable={readable} />
      {canCall('modes.list') && <ModesSection readable={readable} root={root} />}
    </>
  );
}

function SkillsSection({ readable }: { readable: boolean }) {
  const viewOnly = !readable && canCall('skills.open');
  const every = readable || viewOnly;
  const { data = [], error, loading, reload } = useLoad(() => rpc.call('skills.list', { every }), [every]);
  useEffect(() => together(rpc.on('skills.changed', reload), rpc.onOpen(reload), onFileSaved(reload)), []);
  const [viewed, setViewed] = useState<SkillInfo>();
  const skills = data.toSorted(
    (a, b) => sources.indexOf(a.source) - sources.indexOf(b.source) || a.name.localeCompare(b.name),
  );

  async function remove({ id, name }: SkillInfo): Promise<void> {
    const question = {
      title: `Delete ${skillLabel(name)}?`,
      body: 'Its folder is deleted.',
      confirmLabel: 'Delete',
      danger: true,
    };
    if (!(await confirmDialog(question))) return;
    await runOrNotify(() => rpc.call('skills.delete', { name: id }), 'Could not delete');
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

function NewSkillButton({ onCreated }: { onCreated(): void }) {
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <>
      <Button variant="ghost" icon="plus" aria-haspopup="dialog" onClick={() => setOpen(true)}>
        New skill
      </Button>
      <Dialog open={open} width={520} title="New skill" onClose={close}>
        <NewSkillForm onClose={close} onCreated={onCreated} />
      </Dialog>
    </>
  );
}

function NewSkillForm({ onClose, onCreated }: { onClose(): void; onCreated(): void }) {
  const name = useDraftText('skill.name');
  const description = useDraftText('skill.description');
  const [error, setError] = useState('');
  const [busy, run] = useBusyAction();
  const slug = skillSlug(name.text);
  const lacking = !slug ? 'Enter a name' : description.text.trim() ? '' : 'Say what it is for and when to read it';

  function end(): void {
    name.end();
    description.end();
    onClose();
  }

  async function create(): Promise<void> {
    setError('');
    try {
      if ((await rpc.call('skills.list', { every: true })).some((skill) => skill.name === slug))
        return setError(`A skill named ${slug} exists already. Another name keeps it as it is.`);
      const { path } = await rpc.call('skills.save', {
        name: slug,
        description: oneLine(description.text),
        body: `# ${name.text.trim()}\n`,
      });
      if (canCall('files.readPath')) openFileTab({ path: joinPcPath(path, 'SKILL.md') });
      onCreated();
      end();
    } catch (failure) {
      setError(errorText(failure));
    }
  }

  return (
    <div class="stack">
      <TextField label="Name" autofocus {...name.field} />
      <TextArea label="What it is for and when to read it" maxChars={maxSkillPurpose} {...description.field} />
      <DialogActions message={lacking || error} tone={lacking ? 'default' : 'error'}>
        <Button large onClick={end}>
          Cancel
        </Button>
        <Button
          large
          variant="primary"
          busy={busy}
          disabled={lacking !== '' || description.text.length > maxSkillPurpose}
          onClick={() => run(create)}
        >
          Create
        </Button>
      </DialogActions>
    </div>
  );
}

/** For a page that may not read the PC's files. */
function SkillViewer({ skill: { id, name, path, description }, onClose }: { skill: SkillInfo; onClose(): void }) {
  const { data, error } = useLoad(() => rpc.call('skills.open', { id }), [id]);
  return (
    <Dialog open width={700} title={name} onClose={onClose}>
      <div class="stack">
        <small class="skill-location">{path}/SKILL.md</small>
        <p>{description}</p>
        <TextArea label="Skill text" rows={14} readOnly disabled={!data} value={data?.body ?? ''} onChange={() => {}} />
      </div>
      <DialogActions message={error ?? (data ? 'Read-only here' : 'Loading…')} tone={error ? 'error' : 'default'}>
        <Button large onClick={onClose}>
          Close
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** `root` is the data folder, once it is known. */
function ModesSection({ readable, root }: { readable: boolean; root?: string }) {
  const { data = [], error, loading, reload } = useLoad(() => rpc.call('modes.list'), []);
  useEffect(() => together(rpc.on('modes.changed', reload), rpc.onOpen(reload), onFileSaved(reload)), []);
  return (
    <Group id="settings-modes" title="Modes" actions={readable && <OpenFolderButton entry="modes" />}>
      <ListState loading={loading} error={error} />
      <div class="file-rows">
        {data
          .toSorted((a, b) => a.name.localeCompare(b.name))
          .map((mode) => (
            <ModeRow key={mode.key} mode={mode} root={root} onChanged={reload} />
          ))}
      </div>
    </Group>
  );
}

function ModeRow({ mode, root, onChanged }: { mode: ListedMode; root?: string; onChanged(): void }) {
  const { key, name, description, source, overrides, problem } = mode;
  const whose = source !== 'user' ? 'Built-in' : overrides ? 'Yours, in place of the built-in one' : 'Yours';
  const file = mode.file && root ? joinPcPath(root, `modes/${mode.file}`) : undefined;
  const outcome = source === 'user' && mode.instructions ? 'the mode stays as it was' : 'it is not used';

  async function remove(): Promise<void> {
    const body = overrides ? 'The built-in mode of this name comes back.' : 'Its file is deleted.';
    if (await confirmDialog({ title: `Delete ${name}?`, body, confirmLabel: 'Delete', danger: true }))
      await runOrNotify(() => rpc.call('modes.delete', { key }).then(onChanged), 'Could not delete');
  }

  return (
    <FileRow
      label={name}
      hint={
        problem ? `Its file has a mistake, so ${outcome}: ${problem}` : presentTexts([whose, description]).join(' · ')
      }
      path={file}
      onOpen={file !== undefined && (() => openFileTab({ path: file }))}
      menu={
        file !== undefined &&
        canCall('modes.delete') &&
        (() => [sectionOf([{ label: 'Delete', danger: true, onSelect: remove }])])
      }
    />
  );
}
