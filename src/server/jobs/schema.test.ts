import { expect, test } from 'vitest';
import { migrate, openDatabase } from '../core/database';
import { insertRow } from '../core/insert-row';
import { jobMigrations } from './schema';

test('of the places of an earlier version, those hold work from which its last job pushed nothing', () => {
  const db = openDatabase(':memory:');
  db.exec("CREATE TABLE orgs (id TEXT PRIMARY KEY); INSERT INTO orgs VALUES ('acme')");
  const before = jobMigrations.findIndex((step) => step.includes('is_unpushed'));
  migrate(db, [{ name: 'jobs', migrations: jobMigrations.slice(0, before) }]);
  const last = {
    'at work': { step: 'running' },
    'has asked': { step: 'done' },
    'could not push': { step: 'failed', head_before: 'a1' },
    'pushed news': { step: 'done', head_before: 'a1', has_changes: 1 },
    'pushed nothing new': { step: 'done', head_before: 'a1' },
  };
  for (const [id, job] of Object.entries(last)) {
    const owner = { owner_id: id, agent_id: 'agent', org_id: 'acme' };
    insertRow(db, 'job_places', { ...owner, id, machine_id: 'laptop', is_hosted: 0, has_work: 1 });
    const rest = { origin: 'issue', person_id: 'owner', backend: 'codex', model_id: 'auto', group_id: id };
    const times = { not_before: 0, priority: 0, time_limit_ms: 1 };
    insertRow(db, 'jobs', { ...owner, ...rest, ...times, id, place_id: id, run_id: id, ...job });
  }
  migrate(db, [{ name: 'jobs', migrations: jobMigrations }]);
  const held = db.prepare('SELECT id FROM job_places WHERE is_unpushed = 1 ORDER BY rowid').pluck().all();
  expect(held).toEqual(['at work', 'has asked', 'could not push']);
});
