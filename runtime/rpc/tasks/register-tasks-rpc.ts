import { taskMethods } from '../../../common/methods/tasks.ts';
import { givePersonTask, undoPersonTask, updatePersonTask } from '../person-tasks/change-task.ts';
import { createPersonTask } from '../person-tasks/create-task.ts';
import { finishPersonTask } from '../person-tasks/finish-task.ts';
import { getPersonTask, listPersonTasks } from '../person-tasks/read-tasks.ts';
import { registrar } from '../registrar.ts';
import { addLine, addPersonLine } from './add-line.ts';
import { answerTaskCard, putCardOff } from './cards.ts';
import { deleteTask, giveTask, handOverItem, runTaskAgain, undoTask, updateTask } from './change-task.ts';
import { createTask } from './create-task.ts';
import { finishTask } from './finish-task.ts';
import { getTask, listTasks } from './list-tasks.ts';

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
