import '../call-marks.css';
import type { LiveCallAgent, LiveCallPerson, LiveCallState } from '../../../../common/records/call.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import { Popover } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { liveRunText } from '../../conversation/live-run-text.ts';
import { mainRunOf } from '../../data/organisation.ts';
import { canCall } from '../../foundation/link/session.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { agentsIn, agentsListening, agentWorkLabel, isAmongPeople, listeningLine } from '../labels/call-agents.ts';
import { gateLine } from '../labels/call-stop.ts';
import { CallAvatar } from '../sheet/call-avatar.tsx';
import { setAgentRole } from '../state/call-actions.ts';

export function CallRoster({ state, compact }: { state: LiveCallState; compact: boolean }) {
  const agents = agentsIn(state);
  const size = compact ? 44 : agents.length > 2 ? 56 : 72;
  const people = state.people.filter((person) => person.state !== 'left');
  const amongPeople = isAmongPeople(state);
  const gate = gateLine(state);
  return (
    <>
      <ul class="call-roster" aria-label="In the call">
        {agents.map((agent) => (
          <RosterAgent key={agent.agentId} agent={agent} state={state} size={size} />
        ))}
        {amongPeople && people.map((person) => <RosterPerson key={person.id} person={person} size={size} />)}
      </ul>
      <div class="call-around">
        {!amongPeople && people.length > 0 && (
          <span>
            <Icon name="user" size={16} />
            {people.map(({ name, state: is }) => (is === 'ringing' ? `${name} (ringing)` : name)).join(' · ')}
          </span>
        )}
        <ListeningList state={state} />
        {gate && (
          <span role="status">
            <Icon name="sparkle" size={16} />
            {gate}
          </span>
        )}
      </div>
    </>
  );
}

function RosterPerson({ person: { id, name, state }, size }: { person: LiveCallPerson; size: number }) {
  return (
    <li>
      <CallAvatar id={id} name={name} size={size} class={state === 'ringing' ? 'ringing' : undefined} />
      <div>
        <b>{name}</b>
        {state === 'ringing' && <small>Ringing…</small>}
      </div>
    </li>
  );
}

function RosterAgent({ agent, state, size }: { agent: LiveCallAgent; state: LiveCallState; size: number }) {
  const { agentId, name, speaking, held, working, by, why } = agent;
  const { callId, lead, floor, stop } = state;
  const isNext = !speaking && floor?.next?.agentId === agentId;
  const canShowWork = canCall('agents.log');
  const showWork = () => goTo.work(agentId);
  const menu = useContextMenu(() => {
    const change = canCall('calls.role');
    return [
      sectionOf([
        change && { label: 'Send to background', onSelect: () => setAgentRole(callId, agentId, 'listening') },
        canShowWork && { label: 'Show work', onSelect: showWork },
      ]),
      sectionOf([
        change && { label: 'Remove from call', danger: true, onSelect: () => setAgentRole(callId, agentId, 'out') },
      ]),
    ];
  });
  const doing = shownWork(agent, stop?.doing[agentId]);
  return (
    <li class={classes(speaking && 'speaking', isNext && 'next', held && 'held')} {...menu}>
      <CallAvatar id={agentId} name={name} size={size} working={working} class={speaking ? 'speaking' : undefined} />
      <div>
        <span>
          <b>{name}</b>
          {agentId === lead && (
            <span class="muted" title="Picks up first">
              {' · lead'}
            </span>
          )}
        </span>
        {canShowWork ? (
          <button
            type="button"
            class="ellipsis touch-target"
            title={`What ${name} does now – open the work`}
            onClick={showWork}
          >
            {doing}
          </button>
        ) : (
          <small class="ellipsis">{doing}</small>
        )}
        {by !== 'start' && why && <small class="ellipsis" title={why}>{`${broughtBy(by)} – ${why}`}</small>}
      </div>
    </li>
  );
}

function broughtBy(by: string): string {
  if (by === 'gate') return 'Tamsel';
  return by.startsWith('agent:') ? 'brought in' : 'added';
}

function ListeningList({ state }: { state: LiveCallState }) {
  const { button, popover } = usePopover('dialog');
  const line = listeningLine(state);
  if (!line) return null;
  return (
    <>
      <button type="button" class="touch-target" {...button}>
        <Icon name="users-three" size={16} />
        <span class="ellipsis">{line}</span>
        <Icon name="caret-right" size={10} />
      </button>
      <Popover {...popover} label="Listening in the background" width={300}>
        <div class="call-listening">
          <small>In the background – they hear the call at their next turn and cost nothing now.</small>
          <ul>
            {agentsListening(state).map((agent) => (
              <li key={agent.agentId} class="line">
                <CallAvatar id={agent.agentId} name={agent.name} size={28} />
                <span class="grow ellipsis">
                  {agent.name}
                  <span class="muted"> · {shownWork(agent)}</span>
                </span>
                {canCall('calls.role') && (
                  <Button onClick={() => setAgentRole(state.callId, agent.agentId, 'in')}>Bring in</Button>
                )}
              </li>
            ))}
          </ul>
        </div>
      </Popover>
    </>
  );
}

/** What an agent does now, in the words that its chats have for it. `before` is what was put on hold. */
function shownWork(agent: LiveCallAgent, before?: string): string {
  const run = mainRunOf(agent.agentId);
  // The call's own note begins with the agent's name, for whoever reads several of them.
  const withoutName = (text?: string) => text?.replace(`${agent.name}: `, '');
  const doing = run ? liveRunText(run) : withoutName(agent.doing);
  return agentWorkLabel({ ...agent, doing }, withoutName(before) ?? doing);
}
