import { humanId } from '../../../../common/ids.ts';
import type { Person } from '../../../../common/records/person.ts';
import type { Task } from '../../../../common/records/task.ts';
import { holderOf, isOpenTask, teamWord } from '../../../../common/tasks/task-state.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { mayCall, offer, type RecordMenu } from '../../data/may-change.ts';
import { activeAgentList, peopleList } from '../../data/organisation.ts';
import { givesToAgents, seesAsColleague } from '../../data/owned.ts';
import { giveTask } from './change-task.ts';
import { mayChange } from './todo-rules.ts';

interface Target {
  id: string;
  name: string;
  hint?: string;
}

/** On a member's PC, the company knows nothing of the member's own to-dos and agents, so neither goes to the other side. */
export function assignTargets(task: Task): { agents: Target[]; people: Target[] } {
  const { ofCompany } = task;
  const byName = (a: Target, b: Target) => a.name.localeCompare(b.name);
  // To a colleague, the owner is one of the people.
  const isOneself = ({ id, owner }: Person) => id === humanId || (owner && !seesAsColleague(task));
  const colleagues = peopleList.value.filter(
    (person) => person.status === 'active' && person.fromEmployer === ofCompany && !isOneself(person),
  );
  return {
    agents: activeAgentList.value
      .filter((agent) => agent.ofCompany === ofCompany && givesToAgents())
      .map(({ id, name, role }) => ({ id, name, hint: role }))
      .sort(byName),
    people: colleagues.map(({ id, name, title }) => ({ id, name, hint: title })).sort(byName),
  };
}

/** For a person's own to-do, which its menu sends to the team. */
export function givePeople(task: Task): RecordMenu[number] {
  return { ...section(task, 'Give to…', assignTargets(task).people), folded: true };
}

/** Whoever holds the task is left out. A colleague may also take what the team holds. */
export function giveTargets(task: Task): RecordMenu {
  const me = { id: humanId, name: 'Me' };
  if (!isOpenTask(task) || !mayCall(task, 'tasks.give')) return [];
  if (!mayChange(task, 'tasks.give')) return task.assigneeKind === 'team' ? [section(task, 'Give to…', [me])] : [];
  const { agents, people } = assignTargets(task);
  return [
    section(task, 'Give to…', [
      me,
      ...(agents.length > 0 ? [{ id: teamWord, name: 'Team – Tamsel picks' }] : []),
      ...agents,
    ]),
    section(task, 'People', people),
  ];
}

function section(task: Task, title: string, targets: Target[]): RecordMenu[number] {
  const others = targets.filter(({ id }) => id !== holderOf(task));
  const give = ({ id, name, hint }: Target) =>
    offer(task, 'tasks.give', { label: name, description: hint, onSelect: () => giveTask(task, id) });
  return { title, ...sectionOf(others.map(give)) };
}
