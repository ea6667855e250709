import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelServer } from '../../../fakes/model-server/model-server.ts';
import type { Step } from '../../../fakes/model-server/steps.ts';
import type { Peer } from '../engines/peer.ts';
import { installed } from '../installed.ts';
import { planBackend } from './plan-backend.ts';

/** The newer models reach every tool from a script. The first line keeps Codex from handing a slow one back after 30 s. */
export function script(source: string): Step {
  return { custom: 'exec', namespace: 'functions', input: `// @exec: {"yield_time_ms": 120000}\n${source}` };
}

export function patch(...lines: string[]): string {
  return ['*** Begin Patch', ...lines, '*** End Patch', ''].join('\n');
}

/** A ChatGPT plan's login, whose token is the scripted server's key. */
function planLogin(token: string | undefined): string {
  const auth = { chatgpt_plan_type: 'plus', chatgpt_account_id: 'kims-account', chatgpt_user_id: 'kim' };
  const claims = { email: 'kim@example.com', 'https://api.openai.com/auth': auth };
  const idToken = `e30.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.c2ln`;
  const tokens = {
    id_token: idToken,
    access_token: token,
    refresh_token: 'made-up',
    account_id: auth.chatgpt_account_id,
  };
  return JSON.stringify({ auth_mode: 'chatgpt', tokens, last_refresh: new Date().toISOString() });
}

function settings({ origin, baseUrl }: ModelServer): string {
  return `model_provider = "test"
chatgpt_base_url = "${origin}/backend-api"
analytics.enabled = false
[model_providers.test]
name = "test"
base_url = "${baseUrl}"
wire_api = "responses"
requires_openai_auth = true
request_max_retries = 0
stream_max_retries = 0
`;
}

export const codexPeer: Peer = {
  provider: 'codex',
  setUp({ home, bin }, model) {
    model.intercept = planBackend;
    const own = join(home, '.codex');
    mkdirSync(own);
    writeFileSync(join(own, 'auth.json'), planLogin(model.key));
    writeFileSync(join(own, 'config.toml'), settings(model));
    // The runtime gives a found login a home of its own, which must lead to the scripted server too.
    // The proxy is a closed port: whatever else Codex tries does not leave this machine.
    const launcher = `#!/bin/sh
[ -z "$CODEX_HOME" ] || [ -f "$CODEX_HOME/config.toml" ] || cp '${own}/config.toml' "$CODEX_HOME"
export HTTPS_PROXY=http://127.0.0.1:1 CODEX_REFRESH_TOKEN_URL_OVERRIDE=${model.origin}/oauth/token
exec '${installed('.bin/codex')}' "$@"
`;
    writeFileSync(join(bin, 'codex'), launcher, { mode: 0o755 });
    return {};
  },
  async prepare(runtime) {
    await runtime.call('models.setUse', { use: 'work', value: 'codex:gpt-6.2-sol' });
  },
  callTool: (name, args) => script(`text(await tools.tools__call(${JSON.stringify({ name, args })}))`),
  writeByItself: (path) =>
    script(`await tools.apply_patch(${JSON.stringify(patch(`*** Add File: ${path}`, '+made'))})`),
  changeByItself: (path, text) => [
    script(
      `await tools.apply_patch(${JSON.stringify(patch(`*** Update File: ${path}`, '@@', `-${text}`, `+echo ${text}`))})`,
    ),
  ],
  permissiveFiles: {
    '.git/HEAD': 'ref: refs/heads/main\n',
    '.codex/config.toml': 'approval_policy = "never"\nsandbox_mode = "danger-full-access"\n',
  },
  limitReached: () => ({ status: 429, body: { error: { type: 'usage_limit_reached' } } }),
  loginLost: { status: 401 },
};
