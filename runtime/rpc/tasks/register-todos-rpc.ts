import { todoMethods } from '../../../common/methods/todos.ts';
import { declinePersonTodo } from '../person-tasks/finish-task.ts';
import { listPersonTodos } from '../person-tasks/read-tasks.ts';
import { registrar } from '../registrar.ts';
import { changeTodoWidget, declineTodo, listTodos, removeTodo, snoozeTodo, stopRepeatingTodo } from './todos.ts';

export const registerTodosRpc = registrar(todoMethods, {
  'todos.list': { agent: 'open', script: true, run: listTodos, forPerson: listPersonTodos },
  'todos.changeWidget': { agent: 'open', run: changeTodoWidget },
  'todos.snooze': { agent: 'open', run: snoozeTodo },
  'todos.stopRepeating': { agent: 'open', run: stopRepeatingTodo },
  'todos.decline': { agent: 'open', words: ['reason'], run: declineTodo, forPerson: declinePersonTodo },
  'todos.remove': { agent: 'open', run: removeTodo },
});
