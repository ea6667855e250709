import type { Outside } from '../../outside/outside.ts';

interface GitHubSite {
  api: string;
  web: string;
  /** The host of GitHub's hosted MCP server. */
  mcpHost: string;
  /** The project's own, as "owner/name". There is no default: a guessed name would be somebody else's. */
  repository?: string;
}

export function githubSite({ env, addresses }: Outside): GitHubSite {
  return {
    api: addresses.githubApi,
    web: addresses.githubWeb,
    mcpHost: env.TAMSEL_GITHUB_MCP_HOST || 'api.githubcopilot.com',
    repository: /^[\w-]+\/[\w-][\w.-]*$/.exec(env.TAMSEL_GITHUB_REPOSITORY ?? '')?.[0],
  };
}
