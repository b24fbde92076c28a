/** Amounts are billionths of a US dollar. */
export const GATEWAY_USAGE = `
CREATE TABLE gateway_usage (
  organization_id TEXT NOT NULL,
  week INTEGER NOT NULL,
  user_id TEXT NOT NULL,
  model_id TEXT NOT NULL,
  amount INTEGER NOT NULL,
  calls INTEGER NOT NULL,
  PRIMARY KEY (organization_id, week, user_id, model_id)
) STRICT;`;
