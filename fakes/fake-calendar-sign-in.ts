import { createHash } from 'node:crypto';
import { createServer, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { closeAtOnce, listenOnLoopback } from './loopback.ts';

/** Google's and Microsoft's sign-in on loopback, with somebody who always agrees. */
export class FakeCalendarSignIn {
  /** The forms that were sent for tokens. */
  readonly asked: Record<string, string>[] = [];
  readonly revoked: (string | undefined)[] = [];
  /** Added to each token answer. */
  answer: Record<string, unknown> = {};
  /** In place of each token answer. */
  failure?: { status: number; error: string };
  /** Held back until this settles. */
  pause?: Promise<void>;

  #consent = new URLSearchParams();
  #count = 0;
  readonly #server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://here');
    if (pathname.endsWith('/auth') || pathname.endsWith('/authorize')) {
      this.#consent = searchParams;
      const answer = new URLSearchParams({ code: 'the-code', state: searchParams.get('state') ?? '' });
      response.writeHead(302, { location: `${searchParams.get('redirect_uri')}/?${answer}` }).end();
      return;
    }
    const form = Object.fromEntries(new URLSearchParams(await text(request)));
    if (pathname.endsWith('/revoke')) this.revoked.push(form.token);
    else this.asked.push(form);
    await this.pause;
    this.#answerToken(form, response);
  });

  /** Gives the variables that lead the runtime here. */
  async listen(): Promise<Record<string, string>> {
    const address = await listenOnLoopback(this.#server);
    const names = ['TAMSEL_GOOGLE_SIGN_IN', 'TAMSEL_GOOGLE_TOKENS', 'TAMSEL_MICROSOFT_SIGN_IN'];
    return Object.fromEntries(names.map((name) => [name, address]));
  }

  close(): void {
    closeAtOnce(this.#server);
  }

  #answerToken(form: Record<string, string>, response: ServerResponse): void {
    const challenge = createHash('sha256')
      .update(form.code_verifier ?? '')
      .digest('base64url');
    const isForged = form.grant_type === 'authorization_code' && challenge !== this.#consent.get('code_challenge');
    const { status, error } = this.failure ?? { status: 400, error: isForged ? 'invalid_grant' : undefined };
    if (error) {
      response.writeHead(status).end(JSON.stringify({ error }));
      return;
    }
    const number = ++this.#count;
    const scope = this.#consent.get('scope');
    const tokens = { access_token: `access-${number}`, refresh_token: `refresh-${number}`, expires_in: 3600, scope };
    response.end(JSON.stringify({ ...tokens, ...this.answer }));
  }
}
