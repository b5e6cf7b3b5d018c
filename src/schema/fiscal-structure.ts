/** Fiscal years with their periods, and the branches, departments and projects of the firm. */
import { partyDetails } from './accounts.ts';
import { bit, date, identity, int, now, numeric, references, table, text, timestamp } from './engine/form.ts';

export const fiscalYears = table(
  'fiscal_years',
  {
    id: identity(),
    year_code: text(20).required().unique(),
    date_from: date().required(),
    date_to: date().required(),
    status: text(20).default('open'),
    is_current: bit().default(false),
    closed_at: timestamp(),
    created_at: timestamp().default(now),
  },
  { checks: { ck_fiscal_year_dates: 'date_to >= date_from' } },
);

export const fiscalPeriods = table(
  'fiscal_periods',
  {
    id: identity(),
    fiscal_year_id: references(fiscalYears).required(),
    period_number: int().required(),
    period_name: text(100).required(),
    date_from: date().required(),
    date_to: date().required(),
    status: text(20).default('open'),
    locked_at: timestamp(),
  },
  {
    unique: { uq_fiscal_period: ['fiscal_year_id', 'period_number'] },
    checks: { ck_fiscal_period_dates: 'date_to >= date_from' },
  },
);

export const branches = table('branches', {
  id: identity(),
  branch_code: text(40).required().unique(),
  branch_name: text(200).required(),
  address: text(500),
  phone: text(80),
  is_active: bit().default(true),
  created_at: timestamp().default(now),
});

export const departments = table('departments', {
  id: identity(),
  department_code: text(40).required().unique(),
  department_name: text(200).required(),
  parent_id: references('itself'),
  is_active: bit().default(true),
  created_at: timestamp().default(now),
});

export const projects = table('projects', {
  id: identity(),
  project_code: text(40).required().unique(),
  project_name: text(200).required(),
  party_id: references(partyDetails),
  date_from: date(),
  date_to: date(),
  budget_amount: numeric(24, 4).default(0),
  status: text(30).default('active'),
  created_at: timestamp().default(now),
});
