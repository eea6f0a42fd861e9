import type { SwarmCritique, SwarmHypothesis } from '../../common/swarms';
import type { Database } from '../core/database';
import { newId } from '../core/secrets';
import { eloGain, STARTING_ELO } from './ranking';

export interface Match {
  winnerId: string;
  loserId: string;
  judgeId: string;
  reasonMd: string;
}

/** Oldest first, with whole ratings. */
export const hypothesesOf = (db: Database, swarmId: string): SwarmHypothesis[] =>
  db
    .prepare<[string], Omit<SwarmHypothesis, 'parentIds'> & { parentIds: string }>(
      `SELECT id, title, claim_md AS claimMd, evidence_md AS evidenceMd, author_id AS authorAgentId,
         parent_ids AS parentIds, status, round(elo) AS elo, wins, matches,
         (SELECT count(*) FROM swarm_critiques WHERE swarm_id = h.swarm_id AND hypothesis_id = h.id) AS critiques
       FROM swarm_hypotheses h WHERE swarm_id = ? ORDER BY rowid`,
    )
    .all(swarmId)
    .map((row) => ({ ...row, evidenceMd: row.evidenceMd ?? undefined, parentIds: JSON.parse(row.parentIds) }));

type NewHypothesis = Pick<SwarmHypothesis, 'title' | 'claimMd' | 'evidenceMd' | 'authorAgentId' | 'parentIds'>;

/** Answers its id. */
export const insertHypothesis = (db: Database, swarmId: string, { parentIds, ...content }: NewHypothesis): string =>
  db
    .prepare<[object], string>(
      `INSERT INTO swarm_hypotheses (swarm_id, id, author_id, parent_ids, elo, title, claim_md, evidence_md)
       VALUES (@swarmId, 'h' || (SELECT count(*) + 1 FROM swarm_hypotheses WHERE swarm_id = @swarmId), @authorAgentId,
         @parentIds, @elo, @title, @claimMd, @evidenceMd) RETURNING id`,
    )
    .pluck()
    .get({ evidenceMd: null, ...content, swarmId, parentIds: JSON.stringify(parentIds), elo: STARTING_ELO })!;

export const setHypothesisStatus = (db: Database, swarmId: string, id: string, status: SwarmHypothesis['status']) =>
  db.prepare('UPDATE swarm_hypotheses SET status = ? WHERE swarm_id = ? AND id = ?').run(status, swarmId, id);

export const critiquesOf = (db: Database, swarmId: string) =>
  db
    .prepare<[string], SwarmCritique>(
      `SELECT id, hypothesis_id AS hypothesisId, author_id AS authorAgentId, verdict, score, body_md AS bodyMd
       FROM swarm_critiques WHERE swarm_id = ? ORDER BY rowid`,
    )
    .all(swarmId);

export const insertCritique = (db: Database, swarmId: string, critique: Omit<SwarmCritique, 'id'>) =>
  db
    .prepare(
      `INSERT INTO swarm_critiques (id, swarm_id, hypothesis_id, author_id, verdict, score, body_md)
       VALUES (@id, @swarmId, @hypothesisId, @authorAgentId, @verdict, @score, @bodyMd)`,
    )
    .run({ ...critique, swarmId, id: newId('crt_') });

export const matchesOf = (db: Database, swarmId: string) =>
  db
    .prepare<[string], Match>(
      `SELECT winner_id AS winnerId, loser_id AS loserId, judge_id AS judgeId, reason_md AS reasonMd
       FROM swarm_matches WHERE swarm_id = ? ORDER BY rowid`,
    )
    .all(swarmId);

/** Stores the match and moves both ratings. */
export function insertMatch(db: Database, swarmId: string, match: Match): void {
  db.prepare(
    `INSERT INTO swarm_matches (swarm_id, winner_id, loser_id, judge_id, reason_md)
     VALUES (@swarmId, @winnerId, @loserId, @judgeId, @reasonMd)`,
  ).run({ ...match, swarmId });
  const elo = db.prepare<string[], number>('SELECT elo FROM swarm_hypotheses WHERE swarm_id = ? AND id = ?').pluck();
  const gain = eloGain(elo.get(swarmId, match.winnerId)!, elo.get(swarmId, match.loserId)!);
  const move = db.prepare(
    'UPDATE swarm_hypotheses SET elo = elo + ?, wins = wins + ?, matches = matches + 1 WHERE swarm_id = ? AND id = ?',
  );
  move.run(gain, 1, swarmId, match.winnerId);
  move.run(-gain, 0, swarmId, match.loserId);
}
