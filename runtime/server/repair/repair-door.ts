import { errorData } from '../../../common/error-data.ts';
import { errorText, OstrelError, throwNotFound, throwUnavailable } from '../../../common/errors.ts';
import { readFields } from '../../../common/fields/fields.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Method, ParamsOf, Result } from '../../../common/methods/methods.ts';
import { repairMethods } from '../../../common/methods/repair.ts';
import type { Log } from '../../../machine/log/log.ts';
import { AttachedClient } from '../rpc/attached-client.ts';
import { checkParamsSchema } from '../rpc/check-params-schema.ts';
import { readRequest } from '../rpc/read-request.ts';
import type { RpcConnection } from '../rpc/rpc-connection.ts';
import { type RepairMethod, repairAnswers } from './repair-answers.ts';
import type { RepairMode } from './repair-mode.ts';

/** What the desktop process and every page ask of any runtime. Here nothing happens that could keep an update waiting. */
const whereNothingRuns: { [Name in Method]?: Result<Name> } = {
  'events.subscribe': { ok: true },
  'system.restartReadiness': { ready: true, reasons: [] },
  'system.prepareRestart': { ok: true },
  'devices.bye': { ok: true, sleeper: false },
};

/**
 * Answers the app's own window and process while the company does not start. They alone get a port to it, so it needs none
 * of the checks by which a company tells its callers apart.
 */
export class RepairDoor {
  readonly #clients = new Set<AttachedClient>();

  constructor(
    private readonly repair: RepairMode,
    private readonly log: Log,
  ) {}

  attach(connection: RpcConnection): () => void {
    const client = new AttachedClient(connection, { kind: 'owner', person: true }, this.log, () =>
      this.#clients.delete(client),
    );
    this.#clients.add(client);
    connection.onClose(() => client.detach());
    connection.onMessage((frame) => void this.#receive(client, frame));
    return () => client.drop();
  }

  close(): void {
    for (const client of this.#clients) client.drop();
  }

  async #receive(client: AttachedClient, frame: unknown): Promise<void> {
    const request = readRequest(frame);
    if (!request) return;
    const { id } = request;
    try {
      client.send({ id, result: await this.#answer(request, client.signal) });
    } catch (error) {
      const method = String(request.method);
      if (!(error instanceof OstrelError)) this.log.error('repair failed', { method, error: errorText(error) });
      client.send({ id, error: errorData(error) });
    }
  }

  async #answer({ method, params, page }: JsonObject, signal: AbortSignal): Promise<unknown> {
    // What agents wrote has no say here.
    if (!page && isRepairMethod(method)) return this.#repair(method, params, signal);
    // A page asks first of all, and goes on with the ids that it has.
    if (method === 'system.idMoves') throwNotFound('A list of changed ids');
    if (!page && isAnswered(method)) return whereNothingRuns[method];
    // Never "not found": the page would take its chats for deleted, and give up the lines that wait for them.
    return throwUnavailable('The company did not start. The Tamsel window says what can be done.');
  }

  #repair<Name extends RepairMethod>(method: Name, sent: unknown, signal: AbortSignal): unknown {
    const { fields, schema } = repairMethods[method];
    const params = readFields(fields, checkParamsSchema(schema, sent)) as ParamsOf<Name>;
    return repairAnswers[method](this.repair, params, signal);
  }
}

function isAnswered(method: unknown): method is Method {
  return typeof method === 'string' && Object.hasOwn(whereNothingRuns, method);
}

function isRepairMethod(method: unknown): method is RepairMethod {
  return typeof method === 'string' && Object.hasOwn(repairMethods, method);
}
