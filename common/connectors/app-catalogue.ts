export interface CatalogueApp {
  /** Also the name it is added under. */
  name: string;
  blurb: string;
  /** Its official MCP address. */
  url: string;
  /** "github" is the company's own GitHub sign-in, "oauth" the app's. */
  auth: 'oauth' | 'oauth-or-token' | 'github' | 'none';
  /** What the token is called there, and the page where the person makes one. */
  tokenHint?: { label: string; createUrl: string };
}

/** Well-known remote apps that connect in one step. */
export const appCatalogue: readonly CatalogueApp[] = [
  {
    name: 'Notion',
    blurb: 'Search, read and write pages and databases.',
    url: 'https://mcp.notion.com/mcp',
    auth: 'oauth',
  },
  {
    name: 'Linear',
    blurb: 'Find, create and update issues and projects.',
    url: 'https://mcp.linear.app/mcp',
    auth: 'oauth-or-token',
    tokenHint: { label: 'API key', createUrl: 'https://linear.app/settings/account/security' },
  },
  {
    name: 'GitHub',
    blurb: 'Work with repositories, issues and pull requests.',
    url: 'https://api.githubcopilot.com/mcp/',
    auth: 'github',
  },
  {
    name: 'Zapier',
    blurb: 'Reach Gmail, Outlook, Slack, Sheets and 8,000 more apps.',
    url: 'https://mcp.zapier.com/api/v1/connect',
    auth: 'oauth-or-token',
    tokenHint: { label: 'Connection token', createUrl: 'https://mcp.zapier.com/' },
  },
  {
    name: 'Jira & Confluence',
    blurb: 'Search and update Jira issues and Confluence pages.',
    url: 'https://mcp.atlassian.com/v1/mcp',
    auth: 'oauth',
  },
  {
    name: 'Airtable',
    blurb: 'Read and change bases, tables and records.',
    url: 'https://mcp.airtable.com/mcp',
    auth: 'oauth-or-token',
    tokenHint: { label: 'Personal access token', createUrl: 'https://airtable.com/create/tokens' },
  },
  {
    name: 'Todoist',
    blurb: 'Add, plan and complete tasks.',
    url: 'https://ai.todoist.net/mcp',
    auth: 'oauth',
  },
  {
    name: 'monday.com',
    blurb: 'Work with boards, items and updates.',
    url: 'https://mcp.monday.com/mcp',
    auth: 'oauth',
  },
  {
    name: 'Intercom',
    blurb: 'Search conversations, contacts and help articles.',
    url: 'https://mcp.intercom.com/mcp',
    auth: 'oauth',
  },
  {
    name: 'Sentry',
    blurb: 'Look into errors, issues and releases.',
    url: 'https://mcp.sentry.dev/mcp',
    auth: 'oauth',
  },
  {
    name: 'Supabase',
    blurb: 'Manage projects, tables and queries.',
    url: 'https://mcp.supabase.com/mcp',
    auth: 'oauth-or-token',
    tokenHint: { label: 'Access token', createUrl: 'https://supabase.com/dashboard/account/tokens' },
  },
  {
    name: 'Cloudflare',
    blurb: 'Work with Workers, DNS and account settings.',
    url: 'https://mcp.cloudflare.com/mcp',
    auth: 'oauth-or-token',
    tokenHint: { label: 'API token', createUrl: 'https://dash.cloudflare.com/profile/api-tokens' },
  },
  {
    name: 'Stripe',
    blurb: 'Look up customers, payments and invoices.',
    url: 'https://mcp.stripe.com/',
    auth: 'oauth-or-token',
    tokenHint: { label: 'API key', createUrl: 'https://dashboard.stripe.com/apikeys' },
  },
  {
    name: 'PayPal',
    blurb: 'Work with invoices, orders and transactions.',
    url: 'https://mcp.paypal.com/mcp',
    auth: 'oauth-or-token',
    tokenHint: { label: 'Access token', createUrl: 'https://developer.paypal.com/dashboard/applications/live' },
  },
  {
    name: 'Webflow',
    blurb: 'Edit sites, pages and CMS items.',
    url: 'https://mcp.webflow.com/mcp',
    auth: 'oauth',
  },
  {
    name: 'Wix',
    blurb: 'Manage sites, stores and bookings.',
    url: 'https://mcp.wix.com/mcp',
    auth: 'oauth',
  },
  {
    name: 'Miro',
    blurb: 'Find and edit boards in one Miro team.',
    url: 'https://mcp.miro.com/',
    auth: 'oauth',
  },
  {
    name: 'Netlify',
    blurb: 'Look up projects and manage deploys. Connects with account-wide access.',
    url: 'https://netlify-mcp.netlify.app/mcp',
    auth: 'oauth',
  },
  {
    name: 'Microsoft Learn',
    blurb: 'Search Microsoft documentation and code examples. No account needed.',
    url: 'https://learn.microsoft.com/api/mcp',
    auth: 'none',
  },
  {
    name: 'DeepWiki',
    blurb: 'Ask questions about public GitHub repositories.',
    url: 'https://mcp.deepwiki.com/mcp',
    auth: 'none',
  },
];

/** The apps whose name and blurb hold every word of the query. */
export function findCatalogApps(query: string): CatalogueApp[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return appCatalogue.filter(({ name, blurb }) => {
    const text = `${name} ${blurb}`.toLowerCase();
    return words.every((word) => text.includes(word));
  });
}
