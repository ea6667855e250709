/** "a:b:c" becomes "a:c"; where two keys then meet, the newer row stays. */
export const taskRouteKeys = `
CREATE TEMP TABLE long_route_keys AS
SELECT key, substr(key, instr(key, ':') + 1) AS rest, value, updated_at
FROM kv WHERE ns = 'next_route_task' AND key LIKE '%:%:%';

DELETE FROM kv WHERE ns = 'next_route_task' AND key LIKE '%:%:%';

INSERT INTO kv (ns, key, value, updated_at)
SELECT 'next_route_task', substr(key, 1, instr(key, ':')) || substr(rest, instr(rest, ':') + 1), value, updated_at
FROM long_route_keys WHERE true ORDER BY updated_at
ON CONFLICT (ns, key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at
WHERE excluded.updated_at >= kv.updated_at;

DROP TABLE long_route_keys;
`;
