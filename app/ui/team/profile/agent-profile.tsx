import './agent-profile.css';
import type { ComponentChildren } from 'preact';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import type { DeviceView } from '../../../../common/records/device.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { Button } from '../../controls/button.tsx';
import { EmptyState, Loading } from '../../controls/empty-state.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Group } from '../../controls/layout/group.tsx';
import { Facts } from '../../controls/layout/table.tsx';
import { together } from '../../controls/listen.ts';
import { MarkdownView } from '../../controls/markdown/markdown-view.tsx';
import { Select } from '../../controls/select/select.tsx';
import { relativeTime } from '../../controls/time-texts.ts';
import type { Tone } from '../../controls/tone.ts';
import { useNow } from '../../controls/use-now.ts';
import { type AgentStatus, agentStatus } from '../../data/agent-status.ts';
import { type AgentPlace, companyPcs } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { spaceList } from '../../data/lists.ts';
import { mayCall } from '../../data/may-change.ts';
import { deviceNames } from '../../data/namesakes.ts';
import { activeAgentList, activeAgentsById, agentList, mainRunOf, peopleById } from '../../data/organisation.ts';
import { upsertInList } from '../../data/record-lists.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { isOwnPc } from '../../data/whose-pcs.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isOnPc } from '../../foundation/platform.ts';
import { AgentStatusAvatar } from '../agent-status-avatar.tsx';
import { AiTag } from '../ai-tag.tsx';
import { Identity } from '../identity.tsx';
import { MemberLink, MemberLinks } from '../member-link.tsx';
import { namedPlace } from '../named-place.ts';
import { leaderOf } from '../team-lists.ts';
import { AgentEditor } from './editor/agent-editor.tsx';
import { editorForm, openForms } from './editor/editor-form.ts';

const tones: Record<AgentStatus['key'], Tone> = {
  working: 'ok',
  open: 'warn',
  stuck: 'error',
  idle: 'default',
  paused: 'default',
};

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

function AgentFacts({ agent, readOnly }: { agent: Agent; readOnly?: boolean }) {
  const reports = activeAgentList.value.filter(({ managerId }) => managerId === agent.id).map(({ id }) => id);
  const manager = shownManager(agent);
  const place = namedPlace(agent, companyPcs(deviceList.use()));
  const facts: [string, ComponentChildren][] = [
    ['Reports to', manager === humanId ? <MemberLink id={humanId} label="You" fixed /> : <MemberLink id={manager} />],
  ];
  if (reports.length > 0) facts.push(['Reports', <MemberLinks ids={reports} />]);
  if (place) facts.push(['Runs on', <RunsOnSelect agent={agent} place={place} readOnly={readOnly} />]);
  return <Facts facts={facts} />;
}

/** An agent without a manager, or with one that is gone, reports to the owner. */
function shownManager(agent: Agent): string {
  const { managerId: id = '' } = agent;
  const known = id === humanId || isPersonId(id) || activeAgentsById.value.has(id) || peopleById.value.has(id);
  return known ? id : leaderOf(agent);
}

interface RunsOnSelectProps {
  agent: Agent;
  place: AgentPlace;
  readOnly?: boolean;
}

/** The PC that the agent runs on. The person moves it to another of theirs, as long as that can be reached. */
function RunsOnSelect({ agent, place, readOnly }: RunsOnSelectProps) {
  const { id, name } = agent;
  const [busy, run] = useBusyAction();
  const pcs = movablePcs(companyPcs(deviceList.items.value));
  if (readOnly || pcs.length < 2 || !mayCall(agent, 'agents.update')) return <>{placeLabel(place)}</>;
  const current = place.id ?? pcs.find(({ self }) => self)?.id ?? '';
  const names = deviceNames(pcs);
  const options = pcs.map(({ id, name, self }) => {
    const called = names.get(id) ?? name;
    return { value: id, label: self ? ownPcLabel(called) : called };
  });
  if (!pcs.some((pc) => pc.id === current)) options.unshift({ value: current, label: placeLabel(place) });

  async function move(deviceId: string): Promise<void> {
    if (deviceId === current) return;
    const moved = await run(() => rpc.call('agents.update', { id, patch: { deviceId } }), `${name} stays where it is`);
    if (moved) upsertInList(agentList, moved);
  }

  return <Select label={`PC ${name} runs on`} value={current} options={options} disabled={busy} onChange={move} />;
}

/** Where the person can move an agent to now. */
function movablePcs(pcs: readonly DeviceView[]): DeviceView[] {
  return pcs.filter((pc) => isOwnPc(pc) && !pc.commOnly && (pc.self || pc.status === 'online'));
}

function placeLabel({ name, here, company, online }: AgentPlace): string {
  if (here) return ownPcLabel(name);
  return presentTexts([name, company && 'company PC', !online && 'offline']).join(' · ');
}

function ownPcLabel(name: string): string {
  return isOnPc ? `This PC (${name})` : name;
}

/** "Working · Choose the venue · Reading the house rules · 2 min ago" */
function AgentStatusLine({ agent }: { agent: Agent }) {
  const now = useNow(minuteMs);
  if (agent.archivedAt) return <>Archived {relativeTime(agent.archivedAt, now)}</>;
  const { key, label, tip } = agentStatus(agent);
  const run = mainRunOf(agent.id);
  const what = (run?.taskId && taskRecords.get(run.taskId)?.title) || run?.origin?.label;
  const activity = run?.note !== what && run?.note !== 'Working' && run?.note;
  return (
    <>
      <b class={`toned tone-${tones[key]}`} title={tip}>
        {label}
      </b>
      {presentTexts([what, activity, run && relativeTime(run.startedAt, now)]).map((text) => ` · ${text}`)}
    </>
  );
}
