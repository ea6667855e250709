import type { Services } from '../../services.ts';

/** Somebody leads the company no more: what they had given agents to do goes on with no more rights than a colleague's words. */
export function endPartnersWord({ db, tasks }: Pick<Services, 'db' | 'tasks'>, personId: string): void {
  const given = db.all(`SELECT id FROM tasks WHERE ledger ->> '$.partner' = ?`, [personId]);
  for (const { id } of given)
    tasks.emit(
      tasks.mutate(String(id), ({ ledger }) => {
        delete ledger.partner;
      }),
    );
}
