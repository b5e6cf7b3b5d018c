/** Columns that a company file gets when its owner asks for them. */
import { carryTableVersions } from '../data/proven-parts.ts';
import type { SqlServerPool } from '../data/server/client.ts';
import { addMissingStructure, confidentialityLevels, expiryDates } from './added-structure.ts';
import { changeBooks } from './context.ts';

type Pool = SqlServerPool | null | undefined;

export const addExpiryDateColumns = (pool: Pool) =>
  changeBooks(pool, async (client) => {
    await addMissingStructure(client, ...expiryDates);
    return {
      changedTableCount: expiryDates.length,
      details: expiryDates.map(({ name }) => `${name}.expiry_date`),
    };
  });

export const normalizeConfidentiality = (pool: Pool) =>
  changeBooks(pool, async (client) => {
    await addMissingStructure(client, ...confidentialityLevels);
    let updatedRowCount = 0;
    for (const { name } of confidentialityLevels) {
      const { rowCount } = await client.query(
        `UPDATE dbo.${name} SET confidentiality_level = 0 WHERE confidentiality_level IS NULL OR confidentiality_level < 0`,
      );
      updatedRowCount += rowCount;
    }
    await carryTableVersions(client);
    return { changedTableCount: confidentialityLevels.length, updatedRowCount };
  });
