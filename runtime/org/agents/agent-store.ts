import { jsonList, orNull, textOrUndefined, toJson } from '../../../common/columns.ts';
import { isHumanId } from '../../../common/ids.ts';
import { agentOrder } from '../../../common/org/list-orders.ts';
import { type Agent, agentForm, agentFromRow } from '../../../common/records/agent.ts';
import type { Database, SqlValue } from '../../storage/database.ts';
import { insertRow, type TableForm, updateRow } from '../../storage/write-row.ts';

const agentTable: TableForm<Agent> = {
  table: 'agents',
  lasting: ['created_by', 'created_at'],
  read: agentFromRow,
  store(agent) {
    // `manager_id` refers to an agent's row, so a human manager has a column of its own.
    const isPerson = isHumanId(agent.managerId);
    const manager = orNull(agent.managerId);
    return {
      ...agentForm.store(agent),
      manager_id: isPerson ? null : manager,
      person_manager_id: isPerson ? manager : null,
    };
  },
};

const stillReferredTo = `EXISTS (SELECT 1 FROM runs WHERE agent_id = agents.id)
  OR EXISTS (SELECT 1 FROM members WHERE member_id = agents.id)
  OR EXISTS (SELECT 1 FROM tasks WHERE assignee_id = agents.id OR created_by = agents.id)`;

const shown = `SELECT *, EXISTS (SELECT 1 FROM kv WHERE ns = 'sync.origin' AND key = 'agents/' || agents.id) AS of_company
  FROM agents`;

export class AgentStore {
  constructor(private readonly db: Database) {}

  list(includeArchived = false): Agent[] {
    return this.#where(includeArchived ? 'TRUE' : 'archived_at IS NULL');
  }

  /** The active agents, and the archived ones whose name a run, a chat or a task still needs. */
  listWithArchived(): Agent[] {
    return this.#where(`archived_at IS NULL OR ${stillReferredTo}`);
  }

  get(id: string): Agent | undefined {
    const row = this.db.get(`${shown} WHERE id = ?`, [id]);
    return row && agentFromRow(row);
  }

  /** By agent, without the cost of their whole records. An unknown id has no entry. */
  managersOf(ids: readonly string[]): Map<string, string | undefined> {
    const sql = `SELECT id, COALESCE(person_manager_id, manager_id) AS manager_id FROM agents
      WHERE id IN (SELECT value FROM json_each(?))`;
    return new Map(this.db.all(sql, [toJson(ids)]).map((row) => [String(row.id), textOrUndefined(row.manager_id)]));
  }

  /** Archived agents count too. */
  count(): number {
    return Number(this.db.get('SELECT COUNT(*) AS count FROM agents')?.count);
  }

  reports(managerId: string): Agent[] {
    return this.#where('archived_at IS NULL AND manager_id = ?', [managerId]);
  }

  /** The reports that an archived agent had. */
  formerReports(id: string): string[] {
    const row = this.db.get('SELECT former_reports FROM agents WHERE id = ?', [id]);
    return jsonList<string>(row?.former_reports);
  }

  keepFormerReports(id: string, reports: Agent[]): void {
    const ids = reports.map((report) => report.id);
    this.db.run('UPDATE agents SET former_reports = ? WHERE id = ?', [ids.length > 0 ? toJson(ids) : null, id]);
  }

  save(agent: Agent): void {
    if (this.db.get('SELECT 1 FROM agents WHERE id = ?', [agent.id])) updateRow(this.db, agentTable, agent);
    else insertRow(this.db, 'agents', agentTable.store(agent));
  }

  #where(condition: string, params: SqlValue[] = []): Agent[] {
    return this.db.all(`${shown} WHERE ${condition}`, params).map(agentFromRow).sort(agentOrder);
  }
}
