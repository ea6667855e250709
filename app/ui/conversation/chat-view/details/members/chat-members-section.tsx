import './add-member-picker.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { isDirectChat } from '../../../../../../common/chats/direct-pair.ts';
import { externalName, isExternalAgentId } from '../../../../../../common/chats/external-ids.ts';
import { hasMember } from '../../../../../../common/chats/members.ts';
import { crossings } from '../../../../../../common/devices/crossings.ts';
import { errorText } from '../../../../../../common/errors.ts';
import { humanId, isPersonId } from '../../../../../../common/ids.ts';
import type { Result, Sent } from '../../../../../../common/methods/methods.ts';
import type { Member } from '../../../../../../common/records/conversation.ts';
import { chatSpace } from '../../../../../../common/records/side-tabs.ts';
import { countOf } from '../../../../../../common/text/cut-text.ts';
import { maxOutsideName } from '../../../../../../common/written-limits.ts';
import { AgentAvatar } from '../../../../controls/avatars/agent-avatar.tsx';
import { Button } from '../../../../controls/button.tsx';
import { writeClipboard } from '../../../../controls/clipboard.ts';
import { EmptyState } from '../../../../controls/empty-state.tsx';
import { Field } from '../../../../controls/fields/field.tsx';
import { SearchField } from '../../../../controls/fields/search-field.tsx';
import { TextField } from '../../../../controls/fields/text-field.tsx';
import { useLoad } from '../../../../controls/hooks/use-load.ts';
import { Icon } from '../../../../controls/icon.tsx';
import { confirmDialog } from '../../../../controls/layers/ask.ts';
import { Popover, returnFocus } from '../../../../controls/layers/popover.tsx';
import { usePopover } from '../../../../controls/layers/use-popover.ts';
import { ListHeading, ListRow } from '../../../../controls/layout/list-row.tsx';
import { moveMenuFocus } from '../../../../controls/menus/menu.tsx';
import { sectionOf } from '../../../../controls/menus/menu-sections.ts';
import { runOrNotify, showToast } from '../../../../controls/notices/toasts.ts';
import { Select } from '../../../../controls/select/select.tsx';
import { Tag } from '../../../../controls/tag.tsx';
import { activeMembers, agentMembers } from '../../../../data/chats/chat-members.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { workplaceOf } from '../../../../data/company-pcs.ts';
import { mayCall, offer, type RecordItem, type RecordMenu } from '../../../../data/may-change.ts';
import { allAgentsById, authorName, chatRunAgents, peopleById } from '../../../../data/organisation.ts';
import { seesAsColleague } from '../../../../data/owned.ts';
import { phoneHostPort } from '../../../../foundation/hosts.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { canCall, session } from '../../../../foundation/link/session.ts';
import { newChatRequest } from '../../../../foundation/page-signals.ts';
import { pcText } from '../../../../foundation/pc-text.ts';
import { isPcWindow, limitedApp } from '../../../../foundation/platform.ts';
import { canStartChats } from '../../../../frame/overlays/overlays.ts';
import { openAgentBrowser } from '../../../../pane/tabs/open-pane.ts';
import { updateChat } from '../../../chat-menu/change-chat.ts';
import { MemberName } from '../../../member-name.tsx';
import { joinCandidates } from '../../../new-chat/chat-candidates.ts';
import { profileTarget } from '../../../profile-target.ts';
import { DetailsRow } from '../details-row.tsx';

const historyChoices = [
  { value: 'join', label: 'From when they join' },
  { value: 'full', label: 'The whole chat' },
] as const;

const leadMeaning = 'Answers messages without @mention';

export function ChatMembersSection({ chat }: { chat: Chat }) {
  const [connecting, setConnecting] = useState(false);
  const { system } = chat.settings;
  const direct = isDirectChat(chat);
  const others = activeMembers(chat).filter(({ memberId }) => memberId !== humanId);
  const agents = others.filter(({ kind }) => kind === 'agent');
  const externals = others.filter(({ memberId }) => isExternalAgentId(memberId));
  const people = others.filter(({ kind }) => kind === 'human');
  const canEdit = canChangeMembers(chat);
  const canConnect = mayCall(chat, 'chats.connectExternal') && !system && chat.archivedAt === undefined;
  const row = (member: Member) => ({ chat, member, canEdit });
  const startGroup = () =>
    (newChatRequest.value = { agentIds: [...agents, ...people].map(({ memberId }) => memberId) });
  return (
    <section aria-label="Members">
      <ListHeading>{countOf(agents.length + externals.length + people.length, 'member')}</ListHeading>
      {canEdit && !direct && <AddMemberPicker chat={chat} />}
      {direct && canStartChats() && <ListRow icon="users-three" label="Start a group with them" onClick={startGroup} />}
      {canConnect && !connecting && (
        <ListRow icon="plug" label="Connect external agent" onClick={() => setConnecting(true)} />
      )}
      {connecting && <ExternalAgentForm chat={chat} onClose={() => setConnecting(false)} />}
      <ul>
        {agents.map((member) => (
          <AgentMemberRow key={member.memberId} {...row(member)} />
        ))}
        {externals.map((member) => (
          <ExternalMemberRow key={member.memberId} {...row(member)} />
        ))}
        {people.map((member) => (
          <PersonMemberRow key={member.memberId} {...row(member)} />
        ))}
      </ul>
      {(canEdit || people.length > 0) && mayCall(chat, 'chats.update settings.history') && !system && (
        <HistorySetting chat={chat} />
      )}
    </section>
  );
}

function HistorySetting({ chat }: { chat: Chat }) {
  const label = 'People added later see';
  return (
    <Field label={label}>
      {({ id }) => (
        <Select
          native
          id={id}
          label={label}
          options={historyChoices}
          value={chat.settings.history ?? 'join'}
          onChange={(history) => updateChat(chat, { settings: { history } })}
        />
      )}
    </Field>
  );
}

interface MemberRowProps {
  chat: Chat;
  member: Member;
  canEdit: boolean;
}

function AgentMemberRow({ chat, member: { memberId, role }, canEdit }: MemberRowProps) {
  const agent = allAgentsById.value.get(memberId);
  const name = authorName(memberId);
  const profile = profileTarget(memberId);
  const makeLead = () => updateChatMembers(chat, { lead: memberId }, 'Could not change the lead');
  const openBrowser = () => openAgentBrowser(memberId, chatSpace(chat.id));
  const menu: RecordMenu[number] = sectionOf([
    profile !== undefined && offer(chat, 'reads', { label: profile.title, onSelect: profile.open }),
    offer(workplaceOf(agent ?? {}), 'browser.list', { label: 'Browser', onSelect: openBrowser }),
    canEdit &&
      role !== 'lead' &&
      offer(chat, 'chats.members', { label: 'Make lead', description: leadMeaning, onSelect: makeLead }),
    canEdit &&
      agentMembers(chat).length > 1 &&
      removeMemberItem(chat, memberId, { name, body: 'Earlier messages stay in the chat.' }),
  ]);
  const working = chatRunAgents(chat.id).includes(memberId);
  return (
    <DetailsRow
      name={name}
      menu={menu}
      lead={<AgentAvatar agentId={memberId} size={32} working={working} onClick={profile?.open} />}
    >
      <div class="line">
        <MemberName name={name} onOpen={profile?.open} />
        {role === 'lead' && (
          <Tag tone="info" title={leadMeaning}>
            Lead
          </Tag>
        )}
      </div>
      <small class="ellipsis">{agent?.role || agent?.team}</small>
    </DetailsRow>
  );
}

function ExternalMemberRow({ chat, member: { memberId }, canEdit }: MemberRowProps) {
  const name = externalName(memberId);
  const remove = removeMemberItem(chat, memberId, {
    name,
    description: 'Its token stops working',
    body: 'Its token stops working at once. Earlier messages stay in the chat.',
    failure: 'Could not remove the external agent',
  });
  return (
    <DetailsRow name={name} menu={sectionOf([canEdit && remove])} lead={<Icon name="plug" />}>
      <MemberName name={name} />
      <small>External agent</small>
    </DetailsRow>
  );
}

function PersonMemberRow({ chat, member: { memberId }, canEdit }: MemberRowProps) {
  const person = peopleById.value.get(memberId);
  const name = person?.name ?? 'Former colleague';
  const open = profileTarget(memberId)?.open;
  const remove = removeMemberItem(chat, memberId, {
    name,
    description: 'Nothing new here reaches them',
    // Whoever has a PC of their own finds the chat among the archived ones there.
    body: 'Nothing new that is said here reaches them. Earlier messages stay, also on a PC of their own.',
  });
  return (
    <DetailsRow
      name={name}
      menu={sectionOf([canEdit && remove])}
      lead={<AgentAvatar agentId={memberId} size={32} onClick={open} />}
    >
      <MemberName name={name} onOpen={open} />
      <small class="ellipsis">{person?.title || (person?.owner ? 'Owner' : 'Person')}</small>
    </DetailsRow>
  );
}

function AddMemberPicker({ chat }: { chat: Chat }) {
  const { button, popover } = usePopover('dialog');

  function add(memberId: string): void {
    popover.onClose();
    returnFocus(popover);
    void updateChatMembers(chat, { add: [memberId] }, 'Could not add the member');
  }

  return (
    <>
      <ListRow icon="user-plus" label="Add member" {...button} />
      <Popover {...popover} class="add-member-picker" label="Add member" width={300} onKeyDown={moveMenuFocus}>
        <Candidates chat={chat} onPick={add} />
      </Popover>
    </>
  );
}

function Candidates({ chat, onPick }: { chat: Chat; onPick(memberId: string): void }) {
  const [query, setQuery] = useState('');
  const label = 'Search agents and people';
  const candidates = joinCandidates(chat, query).sort((a, b) => Number(a.isAgent) - Number(b.isAgent));

  function onKeyDown(event: KeyboardEvent): void {
    const agent = query.trim() && candidates.find(({ isAgent }) => isAgent);
    if (event.key !== 'Enter' || !agent) return;
    event.preventDefault();
    onPick(agent.id);
  }

  return (
    <>
      <SearchField
        takesFocus
        label={label}
        placeholder={label}
        query={query}
        onQuery={setQuery}
        onKeyDown={onKeyDown}
      />
      <ul aria-label="Agents and people">
        {candidates.map(({ id, name, line }) => (
          <li key={id}>
            <ListRow
              class="menu-item"
              lead={<AgentAvatar agentId={id} size={26} />}
              label={name}
              hint={line}
              onClick={() => onPick(id)}
            />
          </li>
        ))}
      </ul>
      {candidates.some(({ isAgent }) => !isAgent) && <small>People also get {crossings.notes.theirs}</small>}
      {candidates.length === 0 && (
        <EmptyState>{query.trim() ? 'No matches' : 'No one else can join this chat'}</EmptyState>
      )}
    </>
  );
}

async function updateChatMembers(
  { id }: Chat,
  change: Omit<Sent<'chats.members'>, 'id'>,
  failureTitle: string,
): Promise<void> {
  await runOrNotify(() => rpc.call('chats.members', { id, ...change }), failureTitle);
}

interface Removal {
  name: string;
  description?: string;
  /** What the question says will follow. */
  body: string;
  failure?: string;
}

function removeMemberItem(chat: Chat, memberId: string, removal: Removal): RecordItem | false {
  const { name, description, body, failure = 'Could not remove the member' } = removal;
  async function onSelect(): Promise<void> {
    if (await confirmDialog({ title: `Remove ${name}?`, body, confirmLabel: 'Remove', danger: true }))
      await updateChatMembers(chat, { remove: [memberId] }, failure);
  }
  return offer(chat, 'chats.members', { label: 'Remove from chat', description, danger: true, onSelect });
}

/** A colleague changes the members of a chat they started, or whose starter was a colleague who has left. */
function canChangeMembers(chat: Chat): boolean {
  const person = session.value?.person;
  const starterLeft = isPersonId(chat.createdBy) && !hasMember(activeMembers(chat), chat.createdBy);
  return (
    canCall('chats.members') &&
    (!seesAsColleague(chat) || person?.role === 'ceo' || chat.createdBy === humanId || starterLeft)
  );
}

/** Lets a program from outside into this chat, and shows its token this once. */
function ExternalAgentForm({ chat, onClose }: { chat: Chat; onClose(): void }) {
  const [name, setName] = useState('');
  const [state, setState] = useState<{ busy?: true; error?: string; admitted?: Result<'chats.connectExternal'> }>({});
  const form = useRef<HTMLFormElement>(null);
  useEffect(() => form.current?.querySelector('input')?.focus(), [state.admitted]);

  async function connect(event: Event): Promise<void> {
    event.preventDefault();
    if (state.busy || state.admitted || !name.trim()) return;
    setState({ busy: true });
    try {
      setState({ admitted: await rpc.call('chats.connectExternal', { conversationId: chat.id, name: name.trim() }) });
    } catch (error) {
      setState({ error: errorText(error) });
    }
  }

  return (
    <form ref={form} class="stack" onSubmit={connect}>
      {state.admitted ? (
        <Token {...state.admitted} onDone={onClose} />
      ) : (
        <>
          <TextField
            label="Name"
            hint="An agent outside this app joins this chat and can read its earlier messages. Agents here can @mention it; it never acts for you."
            problem={state.error}
            maxChars={maxOutsideName}
            value={name}
            onChange={setName}
          />
          <div class="line">
            <Button onClick={onClose}>Cancel</Button>
            <Button type="submit" variant="primary" disabled={!name.trim()} busy={state.busy}>
              Connect
            </Button>
          </div>
        </>
      )}
    </form>
  );
}

function Token({ memberId, token, onDone }: Result<'chats.connectExternal'> & { onDone(): void }) {
  const addresses = useLoad(socketAddresses, []).data?.join(' or ') || pcText("this PC's /ws address");
  const copy = () =>
    runOrNotify(() => writeClipboard(token).then(() => showToast({ title: 'Copied' })), 'Could not copy');
  return (
    <>
      <TextField
        label={`Token for ${externalName(memberId)}`}
        hint={`Shown only this once. The agent connects to ${addresses} and sends it as the token of its first message. From another computer it connects over the tailnet or the HTTPS address. It can read and write in this chat only and never approves anything.`}
        readOnly
        value={token}
        onChange={() => {}}
        onFocus={(event) => event.currentTarget.select()}
      />
      <div class="line">
        <Button icon="copy" onClick={copy}>
          Copy
        </Button>
        <Button variant="primary" onClick={onDone}>
          Done
        </Button>
      </div>
    </>
  );
}

/** On the PC itself, and from elsewhere where nobody can listen in. */
const safeAddress = /^(https:|http:\/\/(localhost|127\.|\[::1\]|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\.))/;

/** Where a program reaches the company. */
async function socketAddresses(): Promise<string[]> {
  const isServed = !isPcWindow && !limitedApp && !phoneHostPort && /^https?:$/.test(location.protocol);
  const urls = canCall('pwa.state')
    ? (await rpc.call('pwa.state')).urls.filter((url) => safeAddress.test(url))
    : isServed
      ? [location.origin]
      : [];
  return urls.map((url) => `${url.replace('http', 'ws')}/ws`);
}
