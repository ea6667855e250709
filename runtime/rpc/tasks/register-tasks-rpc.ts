import { wordings } from '../../../common/methods/task-fields.ts';
import { taskMethods } from '../../../common/methods/tasks.ts';
import { todoMethods } from '../../../common/methods/todos.ts';
import { getColleagueTask, listColleagueTasks, listColleagueTodos } from '../colleague-tasks/read-tasks.ts';
import {
  createColleagueTask,
  declineColleagueTodo,
  finishColleagueTask,
  giveColleagueTask,
  undoColleagueTask,
  updateColleagueTask,
} from '../colleague-tasks/write-tasks.ts';
import { registrar } from '../registrar.ts';
import { addColleagueLine, addLine } from './add-line.ts';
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
  noteColleagueTyped,
  noteTyped,
  removeTodo,
  snoozeTodo,
  stopRepeatingTodo,
} from './todos.ts';

/** Colleagues call the owner's task methods by the same names, act under their own id and see only their part. */
export const registerTasksRpc = registrar(taskMethods, {
  'tasks.list': { agent: 'open', script: true, run: listTasks, forColleague: listColleagueTasks },
  'tasks.get': { agent: 'open', script: true, run: getTask, forColleague: getColleagueTask },
  'tasks.create': {
    agent: 'open',
    words: [...wordings, 'plan'],
    run: createTask,
    forColleague: createColleagueTask,
  },
  'tasks.addLine': { agent: 'open', words: ['text'], run: addLine, forColleague: addColleagueLine },
  'tasks.update': { agent: 'open', words: ['patch'], run: updateTask, forColleague: updateColleagueTask },
  'tasks.give': { agent: 'open', words: ['note'], run: giveTask, forColleague: giveColleagueTask },
  'tasks.undo': { agent: 'open', run: undoTask, forColleague: undoColleagueTask },
  'tasks.finish': { agent: 'open', words: ['note'], run: finishTask, forColleague: finishColleagueTask },
  'tasks.answerCard': { agent: 'open', words: ['reply', 'choice'], run: answerTaskCard },
  'tasks.laterCard': { agent: 'open', run: putCardOff },
  'tasks.handOverItem': { agent: 'open', run: handOverItem },
  'tasks.runAgain': { agent: 'open', words: ['title'], run: runTaskAgain },
  'tasks.delete': { agent: 'open', run: deleteTask },
});

export const registerTodosRpc = registrar(todoMethods, {
  'todos.list': { agent: 'open', script: true, run: listTodos, forColleague: listColleagueTodos },
  'todos.changeWidget': { agent: 'open', run: changeTodoWidget },
  'todos.snooze': { agent: 'open', run: snoozeTodo },
  'todos.typed': { agent: 'person', lasts: false, run: noteTyped, forColleague: noteColleagueTyped },
  'todos.stopRepeating': { agent: 'open', run: stopRepeatingTodo },
  'todos.decline': { agent: 'open', words: ['reason'], run: declineTodo, forColleague: declineColleagueTodo },
  'todos.remove': { agent: 'open', run: removeTodo },
});
