import { signal } from '@preact/signals';
import type { ComponentChildren } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { calledBy } from '../../../../common/chats/mentions.ts';
import { isFoundIn } from '../../../../common/text/fold-text.ts';
import { Button } from '../../controls/button.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { useList } from '../../controls/hooks/use-list.ts';
import { Icon } from '../../controls/icon.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { spaceList } from '../../data/lists.ts';
import { storeLoaded } from '../../data/load/store-state.ts';
import { activeAgentList, archivedAgents } from '../../data/organisation.ts';
import { watchSplits } from '../../data/splits/splits-cache.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { teamAddMenu } from '../menus/team-add-menu.ts';
import { teamSearch } from '../team-header.ts';
import { hasAgents, invitedPeople, visiblePeople } from '../team-lists.ts';
import { selectedPersonId } from '../team-selection.ts';
import { byName } from './agent-entries.ts';
import { TeamAgentRow, TeamPersonRow } from './member-rows.tsx';
import { TeamFolds } from './team-folds.ts';
import { TeamTree } from './team-tree.tsx';
import './team-nav.css';

/** Unset until the person has toggled it. */
const invitedOpen = signal<boolean | undefined>(undefined);

export function TeamNav() {
  const [folds] = useState(() => new TeamFolds());
  const spaces = useList(spaceList);
  const query = teamSearch.value.query.trim();
  useEffect(() => () => void (teamSearch.value = { open: false, query: '' }), []);
  useEffect(() => watchSplits({ limit: 60 }), []);
  // The spaces group the tree: drawn before they are known, its rows would jump.
  const loading = !storeLoaded.value || (spaces.loading && rpc.isOpen);
  return (
    <nav class="team-nav" aria-label="Team">
      {compactLayout.value && <AddButton />}
      {query ? (
        <SearchRows query={query} />
      ) : loading ? (
        <EmptyState>Loading…</EmptyState>
      ) : (
        <>
          <TeamTree folds={folds} />
          {!hasAgents.value && <EmptyState>No agents yet</EmptyState>}
          <InvitedPeople />
          <ArchivedAgents />
        </>
      )}
    </nav>
  );
}

function AddButton() {
  const { button, popover } = usePopover();
  const sections = teamAddMenu();
  if (sections.length === 0) return null;
  return (
    <>
      <Button variant="ghost" icon="plus" {...button}>
        Add
      </Button>
      <Menu {...popover} label="Add" placement="bottom-start" sections={sections} />
    </>
  );
}

function SearchRows({ query }: { query: string }) {
  const people = visiblePeople.value.filter(({ name, title }) => isFoundIn(query, name, title)).sort(byName);
  const agents = activeAgentList.value
    .filter((agent) => isFoundIn(query, ...calledBy(agent), agent.role, agent.team))
    .sort(byName);
  if (people.length + agents.length === 0) return <EmptyState>Nobody found</EmptyState>;
  return (
    <>
      {people.map((person) => (
        <TeamPersonRow key={person.id} person={person} />
      ))}
      {agents.map(({ id }) => (
        <TeamAgentRow key={id} id={id} />
      ))}
    </>
  );
}

function InvitedPeople() {
  const people = invitedPeople.value;
  const open = invitedOpen.value ?? people.some(({ id }) => id === selectedPersonId.value);
  return (
    <FoldedRows label="Invited" open={open} onToggle={() => (invitedOpen.value = !open)}>
      {people.map((person) => (
        <TeamPersonRow key={person.id} person={person} />
      ))}
    </FoldedRows>
  );
}

function ArchivedAgents() {
  const [open, setOpen] = useState(false);
  return (
    <FoldedRows label="Archived" open={open} onToggle={() => setOpen(!open)}>
      {archivedAgents.value.map(({ id }) => (
        <TeamAgentRow key={id} id={id} />
      ))}
    </FoldedRows>
  );
}

function FoldedRows(props: { label: string; open: boolean; onToggle(): void; children: ComponentChildren[] }) {
  const { label, open, onToggle, children } = props;
  if (children.length === 0) return null;
  return (
    <section>
      <button type="button" class="team-toggle" aria-expanded={open} onClick={onToggle}>
        <Icon name={open ? 'caret-down' : 'caret-right'} size={12} />
        {`${label} (${children.length})`}
      </button>
      {open && children}
    </section>
  );
}
