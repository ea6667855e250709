import type { Migration } from '../migration.ts';
import { calendarTables } from './calendar-tables.ts';
import { chatTables } from './chat-tables.ts';
import { contextTables } from './context-tables.ts';
import { deviceTables } from './device-tables.ts';
import { generalTables } from './general-tables.ts';
import { knowledgeTables } from './knowledge-tables.ts';
import { mediaTables } from './media-tables.ts';
import { modelTables } from './model-tables.ts';
import { organisationTables } from './organisation-tables.ts';
import { runTables } from './run-tables.ts';
import { secretTables } from './secret-tables.ts';
import { taskTables } from './task-tables.ts';

/** Where a new data file starts. Frozen: a change of the schema is a new migration, never an edit in this folder. */
export const baseline: Migration = {
  version: 113,
  name: 'baseline',
  sql: [
    generalTables,
    organisationTables,
    chatTables,
    taskTables,
    runTables,
    calendarTables,
    modelTables,
    contextTables,
    mediaTables,
    knowledgeTables,
    secretTables,
    deviceTables,
  ].join(''),
};
