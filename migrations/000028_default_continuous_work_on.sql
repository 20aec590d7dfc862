UPDATE repositories SET continuous_work = 1;
