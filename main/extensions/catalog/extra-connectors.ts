/** Services that templates need beyond those that their tables name. */
export const EXTRA_REQUIRED_CONNECTORS: Record<string, string[]> = {
  'tarvio-official/pipeline-hygiene': ['hubspot', 'salesforce'],
  'tarvio-official/lead-enricher': ['hubspot', 'salesforce'],
  'tarvio-official/followup-nudger': ['hubspot'],
  'tarvio-official/invoice-collector': ['stripe', 'quickbooks'],
  'tarvio-official/stripe-dispute-watch': ['stripe'],
  'tarvio-official/monthly-close-prep': ['stripe', 'quickbooks'],
  'tarvio-official/expense-classifier': ['quickbooks', 'xero'],
  'tarvio-official/cancellation-saver': ['stripe'],
  'tarvio-official/interview-scheduler': ['zoom', 'calendly'],
  'tarvio-official/support-triage': ['zendesk', 'intercom'],
  'tarvio-official/csat-follow-through': ['zendesk'],
  'tarvio-official/newsletter-drafter': ['mailchimp'],
  'tarvio-official/deploy-monitor': ['vercel'],
  'tarvio-official/anomaly-watcher': ['amplitude', 'mixpanel'],
  'tarvio-official/weekly-metrics-digest': ['mixpanel', 'amplitude'],
  'tarvio-official/cohort-reporter': ['mixpanel', 'amplitude'],
}
