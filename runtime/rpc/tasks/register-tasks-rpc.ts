import { taskMethods } from '../../../common/methods/tasks.ts';
import { todoMethods } from '../../../common/methods/todos.ts';
import { getPersonTask, listPersonTasks, listPersonTodos } from '../person-tasks/read-tasks.ts';
import {
  createPersonTask,
  declinePersonTodo,
  finishPersonTask,
  givePersonTask,
  undoPersonTask,
  updatePersonTask,
} from '../person-tasks/write-tasks.ts';
import { registrar } from '../registrar.ts';
import { addLine, addPersonLine } from './add-line.ts';
import {
  answerTaskCard,
  createTask,
  deleteTask,
  finishTask,
  getTask,
  giveTask,
  handOverItem,
  listTasks,
  putCardOff,
  runTaskAgain,
  undoTask,
  updateTask,
} from './tasks.ts';
import {
  changeTodoWidget,
  declineTodo,
  listTodos,
  notePersonTyped,
  noteTyped,
  removeTodo,
  snoozeTodo,
  stopRepeatingTodo,
} from './todos.ts';

/** Colleagues call the owner's task methods by the same names, act under their own id and see only their part. */
export const registerTasksRpc = registrar(taskMethods, {
  'tasks.list': { agent: 'open', script: true, run: listTasks, forPerson: listPersonTasks },
  'tasks.get': { agent: 'open', script: true, run: getTask, forPerson: getPersonTask },
  'tasks.create': {
    agent: 'open',
    words: ['title', 'notes', 'plan', 'doneWhen'],
    run: createTask,
    forPerson: createPersonTask,
  },
  'tasks.addLine': { agent: 'open', words: ['text'], run: addLine, forPerson: addPersonLine },
  'tasks.update': { agent: 'open', words: ['patch'], run: updateTask, forPerson: updatePersonTask },
  'tasks.give': { agent: 'open', words: ['note'], run: giveTask, forPerson: givePersonTask },
  'tasks.undo': { agent: 'open', run: undoTask, forPerson: undoPersonTask },
  'tasks.finish': { agent: 'open', words: ['note'], run: finishTask, forPerson: finishPersonTask },
  'tasks.answerCard': { agent: 'open', words: ['reply', 'choice'], run: answerTaskCard },
  'tasks.laterCard': { agent: 'open', run: putCardOff },
  'tasks.handOverItem': { agent: 'open', run: handOverItem },
  'tasks.runAgain': { agent: 'open', words: ['title'], run: runTaskAgain },
  'tasks.delete': { agent: 'open', run: deleteTask },
});

export const registerTodosRpc = registrar(todoMethods, {
  'todos.list': { agent: 'open', script: true, run: listTodos, forPerson: listPersonTodos },
  'todos.changeWidget': { agent: 'open', run: changeTodoWidget },
  'todos.snooze': { agent: 'open', run: snoozeTodo },
  'todos.typed': { agent: 'person', lasts: false, run: noteTyped, forPerson: notePersonTyped },
  'todos.stopRepeating': { agent: 'open', run: stopRepeatingTodo },
  'todos.decline': { agent: 'open', words: ['reason'], run: declineTodo, forPerson: declinePersonTodo },
  'todos.remove': { agent: 'open', run: removeTodo },
});
