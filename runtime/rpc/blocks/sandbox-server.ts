import type { ServerResponse } from 'node:http';
import { refuseNotBuilt } from '../../not-built.ts';
import type { StaticUi } from '../../server/http/static/static-ui.ts';
import type { Services } from '../../server/services.ts';

/** Serves a mini-app's signed address as a sandboxed page. A refusal is thrown as an `HttpError`. */
export class SandboxServer {
  constructor(
    readonly services: Services,
    readonly ui: StaticUi,
  ) {}

  async serve(_response: ServerResponse, _url: URL, _headOnly: boolean): Promise<void> {
    refuseNotBuilt('SandboxServer.serve');
  }
}
