/** An effort that is just what the agent's template used to bring was never the person's choice. */
export const templateEffort = `
UPDATE agents SET model_policy = json_remove(model_policy, '$.effort')
WHERE (template, iif(json_valid(model_policy), model_policy ->> 'effort', NULL)) IN (VALUES
  ('ceo-assistant', 'medium'), ('computer-operator', 'high'), ('content-creator', 'medium'),
  ('customer-support', 'medium'), ('designer', 'medium'), ('finance-bookkeeper', 'medium'),
  ('legal-assistant', 'high'), ('marketing-lead', 'high'), ('operations', 'medium'), ('researcher', 'high'),
  ('sales-outreach', 'medium'), ('secretary', 'medium'), ('social-media', 'medium'), ('video-editor', 'high'),
  ('web-developer', 'high'), ('writer', 'high')
);
`;
