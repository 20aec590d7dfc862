DROP TABLE IF EXISTS local_agent_launch_decision;
