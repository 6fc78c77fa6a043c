import { expect, test } from 'vitest';
import { openCompany, post } from '../../ledger/testing/testing.ts';
import { shown } from '../testing.ts';
import { install } from './position.ts';

install();

const EMPTY = [
  'Line | Amount',
  'Current assets',
  'Total Current assets | 0.00',
  'Non-current assets',
  'Total Non-current assets | 0.00',
  'Total assets | 0.00',
  'Current liabilities',
  'Total Current liabilities | 0.00',
  'Non-current liabilities',
  'Total Non-current liabilities | 0.00',
  'Total liabilities | 0.00',
  'Equity',
  'Unclosed prior-year results | 0.00',
  'Current year profit | 0.00',
  'Total equity | 0.00',
  'Total liabilities and equity | 0.00',
  '✓ Balanced: assets = liabilities + equity',
];

test('balance sheet of a new company, after two years, and after closing the first', () => {
  openCompany();
  expect(shown('bs')).toEqual(EMPTY);
  post('2025-12-31', '1102', '4101', 700);
  post('2026-01-01', '1102', '4101', 20);
  const equity = (to: string): string[] => shown('bs', { to }).slice(-6, -1);
  expect(equity('2026-03-31')).toEqual([
    'Equity',
    'Unclosed prior-year results | 700.00',
    'Current year profit | 20.00',
    'Total equity | 720.00',
    'Total liabilities and equity | 720.00',
  ]);
  post('2025-12-31', '4101', '3103', 700);
  expect(equity('2026-03-31')).toEqual([
    '3103 Retained earnings | 700.00',
    'Unclosed prior-year results | 0.00',
    'Current year profit | 20.00',
    'Total equity | 720.00',
    'Total liabilities and equity | 720.00',
  ]);
});
