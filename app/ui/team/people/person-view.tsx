import type { ComponentChildren } from 'preact';
import { humanId } from '../../../../common/ids.ts';
import type { SharedEntry } from '../../../../common/records/calendar-list.ts';
import { hasJoined, type Person } from '../../../../common/records/person.ts';
import { personTexts } from '../../../../common/records/person-columns.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { clockTime, dayAndTime } from '../../../../common/time/format-time.ts';
import { localDate } from '../../../../common/time/local-time.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Button } from '../../controls/button.tsx';
import { Centered, EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { Page } from '../../controls/layout/page.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Facts } from '../../controls/layout/table.tsx';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { MemberChats } from '../../conversation/new-chat/member-chats.tsx';
import { dayWindow, pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { deviceList } from '../../data/devices.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { activeAgentList, activeAgentsById, authorName, peopleById, peopleList } from '../../data/organisation.ts';
import { pcsOfColleague } from '../../data/whose-pcs.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { offeredAreas } from '../../foundation/page-signals.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { canStartChats } from '../../frame/overlays/overlays.ts';
import { relativeDay } from '../../tasks/task-texts.ts';
import { Identity } from '../identity.tsx';
import { MemberLink, MemberLinks } from '../member-link.tsx';
import { mayEditPerson, personMenu } from '../menus/person-menu.ts';
import { phoneBackButton } from '../phone-back-button.ts';
import { leaderOf } from '../team-lists.ts';
import { TitleMenu } from '../title-menu.tsx';
import { personLine, personTextLabels } from './person-texts.ts';

const calendarDays = 3;

export function PersonView({ personId }: { personId: string }) {
  const person = peopleById.value.get(personId);
  const name = authorName(personId);
  const menu = () => (person ? personMenu(person) : []);
  const menuHandlers = useContextMenu(menu);
  const listed = canCall('people.list');
  const loading = !storeLoaded.value || (listed && peopleList.value.length === 0);
  const isSelf = personId === humanId;
  const mayInvite = person?.status === 'invited' && mayEditPerson(person) && canCall('remote.state');
  if (!person && (loading || listed))
    return (
      <>
        <FrameHeader lead={phoneBackButton()} title={loading ? '' : name} />
        <Centered>{loading ? <Spinner /> : <EmptyState>This person is not in the organisation.</EmptyState>}</Centered>
      </>
    );
  return (
    <>
      <FrameHeader lead={phoneBackButton()} title={<TitleMenu name={name} sections={menu} />} />
      <Page>
        <section class="group" aria-label="Identity" {...menuHandlers}>
          <Identity
            avatar={<AgentAvatar agentId={personId} size={64} />}
            name={isSelf && person && !person.owner ? `${name} (you)` : name}
          >
            {person && <p class="muted">{presentTexts([personLine(person), person.owner && 'Owner']).join(' · ')}</p>}
          </Identity>
          {person && <PersonFacts person={person} />}
          {mayInvite && <p class="muted">{name} joins with the Company ID: by its QR code, or typed into Tamsel.</p>}
          <div class="line wrap">
            {mayInvite && (
              <Button variant="primary" icon="monitor" onClick={() => goTo.settings('devices')}>
                Show the Company ID
              </Button>
            )}
            {offeredAreas.value.includes('tasks') && (
              <Button icon="list-checks" onClick={() => goTo.tasks(isSelf ? undefined : personId)}>
                Tasks
              </Button>
            )}
          </div>
        </section>
        {!isSelf && (
          <MemberChats
            memberId={personId}
            canStart={person?.status === 'active' && !person.fromEmployer && canStartChats()}
          />
        )}
        {!isSelf && person && mayEditPerson(person) && person.status !== 'revoked' && canCall('calendar.person') && (
          <PersonCalendar personId={personId} />
        )}
      </Page>
    </>
  );
}

function PersonFacts({ person }: { person: Person }) {
  const { id, managerId, owner, devices } = person;
  const pcs = pcsOfColleague(id, deviceList.use());
  const reports = [
    ...peopleList.value.filter((other) => other.managerId === id && other.status !== 'revoked' && hasJoined(other)),
    ...activeAgentList.value.filter((agent) => (agent.managerId ?? leaderOf(agent)) === id),
  ];
  const facts: [string, ComponentChildren][] = personTexts.flatMap(({ name }) =>
    name !== 'title' && person[name] ? [[personTextLabels[name], person[name]]] : [],
  );
  if (managerId) {
    const linked = managerId !== humanId && (activeAgentsById.value.has(managerId) || peopleById.value.has(managerId));
    facts.push(['Reports to', linked ? <MemberLink id={managerId} /> : <MemberLink id={humanId} fixed />]);
  }
  if (reports.length > 0) facts.push(['Reports', <MemberLinks ids={reports.map((report) => report.id)} />]);
  if (mayEditPerson(person) && !owner && devices) facts.push(['Devices', devices.length + pcs.length || 'None yet']);
  return facts.length > 0 ? <Facts facts={facts} /> : null;
}

/** What a colleague's own calendar holds next. */
function PersonCalendar({ personId }: { personId: string }) {
  const zone = pageTimeZone.value;
  const today = localDate(pageNow(), zone);
  const { data, error } = useLoad(
    () => rpc.call('calendar.person', { id: personId, ...dayWindow(today, zone, calendarDays) }),
    [personId, today, zone],
  );
  if (!data && !error) return null;
  const nothing = !data
    ? 'The calendar could not be read.'
    : data.reachable
      ? `Nothing in the next ${calendarDays} days.`
      : data.note || 'No calendar of theirs is reachable now.';
  return (
    <SettingsGroup label="Calendar" title="Calendar">
      {data?.reachable && data.entries.length > 0 ? (
        data.entries.map((entry) => (
          <SettingsRow key={`${entry.startAt} ${entry.title}`} label={entry.title} hint={whenText(entry, zone)} />
        ))
      ) : (
        <EmptyState>{nothing}</EmptyState>
      )}
    </SettingsGroup>
  );
}

/** "Tomorrow · 09:00–10:00" */
function whenText({ startAt, endAt, allDay }: SharedEntry, zone: string): string {
  const endsThen = localDate(startAt, zone) === localDate(endAt, zone);
  const end = endsThen ? clockTime(endAt, zone) : dayAndTime(endAt, zone, startAt);
  const time = allDay ? 'All day' : `${clockTime(startAt, zone)}–${end}`;
  return `${capitalized(relativeDay(startAt, pageNow(), zone))} · ${time}`;
}
